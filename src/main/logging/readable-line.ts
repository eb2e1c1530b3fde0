interface Line {
  time: string;
  level: string;
  module: string;
  msg?: string;
  err?: unknown;
}

// A structured line as a person reads it in a terminal: time, level, module, message, then whatever else it carries.
export function readableLine(line: string): string {
  const { time, level, module, msg = '', err, ...fields } = JSON.parse(line) as Line;
  const rest = Object.keys(fields).length > 0 ? ` ${JSON.stringify(fields)}` : '';
  const stack = isError(err) ? `\n${err.stack ?? err.message}` : '';
  return `${time.slice(11, 19)} ${level.padEnd(5)} [${module}] ${msg}${rest}${stack}\n`;
}

const isError = (value: unknown): value is { message: string; stack?: string } =>
  typeof value === 'object' && value !== null && 'message' in value;
