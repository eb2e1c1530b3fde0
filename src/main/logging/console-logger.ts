/*
 * Sends log calls to the console under the logger's name, and hands records over as objects
 * instead of text. Six levels share three console methods.
 */
import { format } from 'node:util';
import type { LogCall, Logger } from './logger.ts';

export function consoleLogger(name: string): Logger {
  const prefix = `[${name}]`;
  const to =
    (stream: 'log' | 'warn' | 'error'): LogCall =>
    (first: unknown, ...rest: unknown[]) => {
      // The prefix is joined to the message because the console reads placeholders only in its
      // first argument.
      if (typeof first === 'string') console[stream](`${prefix} ${first}`, ...rest);
      else if (typeof first === 'object' && first !== null && !(first instanceof Error)) {
        // Formatted here, or a placeholder of the message would swallow the record that follows it.
        const [message, ...values] = rest;
        console[stream]('%s', `${prefix} ${typeof message === 'string' ? format(message, ...values) : ''}`, first);
      } else console[stream](prefix, first, ...rest);
    };
  const log = to('log');
  return {
    trace: log,
    debug: log,
    info: log,
    warn: to('warn'),
    error: to('error'),
    fatal: to('error'),
    child: () => consoleLogger(name),
  };
}
