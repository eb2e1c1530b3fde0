// What programs print is meant for terminals. Here it becomes text that can be read.
const ESCAPES = new RegExp(
  String.raw`\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\)?|[PX^_][\s\S]*?(?:\u001b\\|$)|[ -/]*[0-~])`,
  'g',
);

export const normalizeToolText = (text: string): string => text.replace(ESCAPES, '').replaceAll('\r\n', '\n');

const TAIL_LINES = 6;
/** Far more than six lines take, so that a chatty program costs no more than a quiet one. */
const TAIL_CHARS = 16_000;

/** The last lines of a running program, as its terminal would show them: a carriage return writes over a line. */
export function liveOutputTail(output: string): string[] {
  const lines = normalizeToolText(output.slice(-TAIL_CHARS))
    .split('\n')
    .map((line) => line.slice(line.lastIndexOf('\r') + 1));
  while (lines.length > 0 && lines.at(-1)!.trim() === '') lines.pop();
  return lines.slice(-TAIL_LINES);
}

export function formatToolValue(value: unknown): string {
  if (typeof value === 'string') return normalizeToolText(value);
  try {
    return JSON.stringify(value, null, 2) ?? String(value);
  } catch {
    return String(value); // it holds itself, or a number too large for JSON
  }
}

export function formatByteSize(bytes: number): string {
  const units = ['B', 'KB', 'MB', 'GB'];
  const step = Math.min(units.length - 1, Math.floor(Math.log(Math.max(1, bytes)) / Math.log(1024)));
  const size = bytes / 1024 ** step;
  return `${step === 0 || size >= 100 ? Math.round(size) : size.toFixed(1)} ${units[step]}`;
}
