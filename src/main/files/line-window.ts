import { createReadStream } from 'node:fs';

export interface LineWindow {
  /** Without their line ends. */
  lines: string[];
  /** The same lines, joined by the line ends that the file has between them. */
  content: string;
  /** The file goes on after the window. */
  truncated: boolean;
}

/** A file without line breaks can be larger than the memory; no reader shows more of one line. */
const MAX_LINE_CHARS = 1_000_000;
const LINE_END = /\r\n?|\n/g;

/** Reads a few lines of a file of any size, and no further than it must. Lines are counted from 0. */
export async function readLineWindow(path: string, offset: number, limit: number): Promise<LineWindow> {
  const lines: string[] = [];
  let content = '';
  let separator = '';
  let number = 0;
  let line = '';
  let isLineOpen = false;
  let heldReturn = '';

  const add = (text: string) => {
    if (text === '') return;
    isLineOpen = true;
    if (number >= offset && lines.length < limit) line += text.slice(0, MAX_LINE_CHARS - line.length);
  };
  /** Answers false when the window was full before this line. */
  const endLine = (lineEnd: string) => {
    if (number >= offset) {
      if (lines.length >= limit) return false;
      content += (lines.length === 0 ? '' : separator) + line;
      lines.push(line);
      separator = lineEnd;
    }
    number += 1;
    line = '';
    isLineOpen = false;
    return true;
  };

  const stream = createReadStream(path, { encoding: 'utf8' });
  try {
    for await (const chunk of stream as AsyncIterable<string>) {
      let text = heldReturn + chunk;
      heldReturn = text.endsWith('\r') ? '\r' : ''; // its line feed may come with the next chunk
      if (heldReturn) text = text.slice(0, -1);
      let start = 0;
      for (const { 0: lineEnd, index } of text.matchAll(LINE_END)) {
        add(text.slice(start, index));
        if (!endLine(lineEnd)) return { lines, content, truncated: true };
        start = index + lineEnd.length;
      }
      add(text.slice(start));
    }
    const isWhole = heldReturn || isLineOpen ? endLine(heldReturn) : true;
    return { lines, content, truncated: !isWhole };
  } finally {
    stream.destroy();
  }
}
