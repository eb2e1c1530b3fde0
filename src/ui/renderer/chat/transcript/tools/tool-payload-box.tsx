/*
 * Prints a tool's input or output as preformatted text, and gives it a fixed height, scrolling and
 * keyboard focus once it is estimated to fill more than five lines.
 */
import { cn } from '../../../kit/class-names.ts';
import { formatToolValue } from './tool-text.ts';

const LINE_CHARS = 96;
const OPEN_LINES = 5;

/** A value that went into a tool or came out of it. */
export function ToolPayloadBox({ value, isError = false }: { value: unknown; isError?: boolean }) {
  const text = formatToolValue(value);
  // Wrapping is guessed from length, not measured: a line of 200 characters counts as 3, an empty
  // one as 1.
  const lines = text.split('\n').reduce((total, line) => total + Math.max(1, Math.ceil(line.length / LINE_CHARS)), 0);
  return (
    <pre
      data-testid="tool-payload"
      data-selectable=""
      tabIndex={lines > OPEN_LINES ? 0 : undefined}
      className={cn(
        'focus-inside rounded-code border border-code-border bg-code-bg px-2 py-1.5 font-mono text-meta wrap-anywhere whitespace-pre-wrap',
        isError ? 'text-destructive' : 'text-muted-foreground',
        lines > OPEN_LINES && 'h-[6.9rem] overflow-y-auto',
      )}
    >
      {text}
    </pre>
  );
}
