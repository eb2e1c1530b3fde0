/*
 * Shows text as numbered rows of code, coloured when there is a highlighted tree and plain
 * otherwise. Both forms are first brought to the same shape, a list of lines made of runs, so the
 * rows are drawn in one way. The number column stays in place while long lines scroll sideways.
 */
import { useMemo } from 'react';
import { extensionOf } from '../../../../shared/preview-formats.ts';
import { useCodeHighlight } from '../../chat/transcript/markdown/code-highlight.tsx';
import { useI18n } from '../../i18n-provider.tsx';
import { linesOfText, linesOfTree } from './code-lines.ts';
import type { TextDescriptor } from './text-descriptor.ts';

const MIN_NUMBER_CHARS = 2;

export interface CodePreviewProps {
  descriptor: TextDescriptor;
  /** The number of the first line, when the text is a part of a file. */
  firstLine?: number;
}

export function CodePreview({ descriptor, firstLine = 1 }: CodePreviewProps) {
  const { text, filename, truncated = false } = descriptor;
  const { t, locale } = useI18n();
  const tree = useCodeHighlight(filename && extensionOf(filename), text);
  // A line without text is an empty list of runs, and its row gets a zero-width space so that it
  // keeps its height. Even an empty text gives one such line.
  const lines = useMemo(() => (tree ? linesOfTree(tree) : linesOfText(text)), [tree, text]);
  // Sized for the last number, so that the code starts in the same column on all rows: 10 lines
  // from 95 on end at 95 + 10 - 1 = 104 and need 3 characters.
  const numberWidth = Math.max(MIN_NUMBER_CHARS, String(firstLine + lines.length - 1).length);
  return (
    <div
      data-testid="preview-code"
      data-highlighted={tree ? 'true' : undefined}
      data-selectable=""
      className="min-h-0 flex-1 overflow-auto py-2 font-mono text-meta text-code-fg"
    >
      {truncated && (
        <p
          role="note"
          data-testid="preview-code-truncated"
          className="sticky left-0 px-3 pb-2 font-sans text-muted-foreground"
        >
          {t('folderView.codeFirstLines', { count: lines.length.toLocaleString(locale) })}
        </p>
      )}
      <div className="w-max min-w-full">
        {lines.map((runs, index) => (
          <div key={index} data-testid="preview-code-line" data-line={index + firstLine} className="flex pr-3">
            <span
              aria-hidden="true"
              className="sticky left-0 shrink-0 bg-background pr-3 pl-3 text-right text-muted-foreground select-none"
              style={{ width: `calc(${numberWidth}ch + 1.5rem)` }}
            >
              {index + firstLine}
            </span>
            <span className="whitespace-pre">
              {runs.length === 0
                ? '\u200b'
                : runs.map(({ text: piece, className }, run) => (
                    <span key={run} className={className}>
                      {piece}
                    </span>
                  ))}
            </span>
          </div>
        ))}
      </div>
    </div>
  );
}
