import { writeSync } from 'node:fs';
import { homedir } from 'node:os';
import pino from 'pino';
import { consoleLogger } from './console-logger.ts';
import { readableLine } from './readable-line.ts';

// Every module of the main process logs under its own name through one structured root. Its lines go to standard error
// (standard output belongs to what a headless run answers) until the boot attaches the log files.
export interface LogCall {
  (fields: object, message?: string, ...values: unknown[]): void;
  (message: string, ...values: unknown[]): void;
}

export type LogLevel = 'trace' | 'debug' | 'info' | 'warn' | 'error' | 'fatal';

export type Logger = { readonly [L in LogLevel]: LogCall } & { child(fields: object): Logger };

export interface LogTarget {
  write(line: string): void;
}

const standardError: LogTarget = {
  write(line) {
    try {
      writeSync(2, process.env.QOR_LOG_FORMAT === 'json' ? line : readableLine(line));
    } catch {
      // A closed or full standard error must not reach whoever logged.
    }
  },
};

let target = standardError;

export function attachLogTarget(next: LogTarget | undefined): void {
  target = next ?? standardError;
}

// Logs are sent to others when something fails, and the home folder carries the user's name.
const home = JSON.stringify(homedir()).slice(1, -1);
const homeInText = new RegExp(`(?<![\\w.-])${home.replace(/\W/g, '\\$&')}(?![\\w.-])`, 'g');
const withoutHome = (line: string) => (home.length > 1 ? line.replace(homeInText, '~') : line);

const root = pino(
  {
    base: undefined,
    level: 'info',
    timestamp: pino.stdTimeFunctions.isoTime,
    formatters: { level: (level) => ({ level }) },
    serializers: { err: pino.stdSerializers.err, error: pino.stdSerializers.err },
  },
  { write: (line: string) => target.write(withoutHome(line)) },
);

// A developer who asks for the console format gets plain console calls, which an inspector can open and filter.
export function createLogger(name: string): Logger {
  return process.env.QOR_LOG_FORMAT === 'console' ? consoleLogger(name) : root.child({ module: name });
}
