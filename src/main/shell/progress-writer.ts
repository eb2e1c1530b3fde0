/*
 * Gathers a command's decoded output in one queue and hands it to a sink in batches: at once when
 * 8,192 characters wait, otherwise 100 ms after the first of them came. Both streams share the
 * queue, the timer and a budget of 262,144 characters. When the budget is used up, a marker goes
 * out and later text is dropped.
 */
import { StringDecoder } from 'node:string_decoder';
import { cutText } from './output-text.ts';

// A command may print faster than a window can show. So its output is handed on in pieces, and only so much of it.

export interface ProgressSink {
  write(text: string): void;
  end(): void;
}

const BATCH_CHARS = 8 * 1024;
const MAX_CHARS = 256 * 1024;
const DELAY_MS = 100;
const CUT_MARKER = '\n[… live output stops here; the command goes on …]\n';

export interface ProgressWriter {
  write(stream: 'stdout' | 'stderr', bytes: Buffer): void;
  close(): void;
}

export function createShellProgressWriter(sink: ProgressSink): ProgressWriter {
  // Each stream needs its own decoder, which holds back the first bytes of a split character;
  // bytes of the other stream in between would garble it.
  const decoders = { stdout: new StringDecoder('utf8'), stderr: new StringDecoder('utf8') };
  let queue = '';
  let written = 0;
  let timer: NodeJS.Timeout | undefined;
  let isOver = false;

  const flush = () => {
    clearTimeout(timer);
    timer = undefined;
    if (queue === '' || isOver) return;
    const room = MAX_CHARS - written;
    const isLast = queue.length >= room;
    const text = isLast ? cutText(queue, room) + CUT_MARKER : queue;
    written += queue.length;
    queue = '';
    isOver = isLast;
    sink.write(text);
  };
  const add = (text: string) => {
    if (isOver || text === '') return;
    queue += text;
    if (queue.length >= BATCH_CHARS || written + queue.length >= MAX_CHARS) flush();
    else timer ??= setTimeout(flush, DELAY_MS).unref();
  };
  return {
    write: (stream, bytes) => add(decoders[stream].write(bytes)),
    close: () => {
      add(decoders.stdout.end() + decoders.stderr.end());
      flush();
      if (!isOver || written > 0) sink.end();
      isOver = true;
    },
  };
}
