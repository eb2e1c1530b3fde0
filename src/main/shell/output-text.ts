/** What a model sees of one command. */
export const MAX_OUTPUT_CHARS = 30_000;

export interface ShellExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
}

export interface CapturedOutput {
  readonly head: string;
  /** The end, where something between the two was left out. */
  readonly tail?: string;
  readonly omittedBytes?: number;
}

const EMPTY = '(no output)';

export const isEmptyOutput = (text: string): boolean => text === EMPTY;

export function formatShellOutput({ head, tail, omittedBytes }: CapturedOutput, exit?: ShellExit): string {
  const left = omittedBytes ? `\n[… ${omittedBytes} bytes of output left out …]\n${tail ?? ''}` : '';
  const text = (head + left).trimEnd() || EMPTY;
  const ending = exit && endingOf(exit);
  return ending ? `${text}\n${ending}` : text;
}

function endingOf({ code, signal }: ShellExit): string | undefined {
  if (signal) return `[ended by ${signal}]`;
  return code === 0 || code === null ? undefined : `[exit code ${code}]`;
}

/** At most so many characters, and none of them halved. */
export function cutText(text: string, maxChars: number): string {
  if (text.length <= maxChars) return text;
  const cut = text.slice(0, Math.max(0, maxChars));
  return /[\uD800-\uDBFF]$/.test(cut) ? cut.slice(0, -1) : cut;
}
