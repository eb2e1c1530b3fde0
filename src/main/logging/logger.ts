import { appendFileSync, writeSync } from 'node:fs';
import { homedir } from 'node:os';
import pino from 'pino';
import { escapeRegExp } from '../../shared/escape-regexp.ts';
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

// Developers can have the lines in a file or as they are. Installed applications drop these variables at their start.
export const standardError: LogTarget = {
  write(line) {
    const { QOR_LOG_FILE: file, QOR_LOG_FORMAT: format } = process.env;
    try {
      if (file) appendFileSync(file, line, { mode: 0o600 });
      else writeSync(2, format === 'json' ? line : readableLine(line));
    } catch {
      // A closed or full target must not reach whoever logged.
    }
  },
};

let target = standardError;

export function attachLogTarget(next: LogTarget | undefined): void {
  target = next ?? standardError;
}

// Logs are sent to others when something fails, and the home folder carries the user's name.
const home = JSON.stringify(homedir()).slice(1, -1);
const homeInText = new RegExp(`(?<![\\w.-])${escapeRegExp(home)}(?![\\w.-])`, 'g');
const withoutHome = (line: string) => (home.length > 1 ? line.replace(homeInText, '~') : line);

const root = pino(
  {
    base: undefined,
    level: 'info',
    timestamp: pino.stdTimeFunctions.isoTime,
    formatters: { level: (level) => ({ level }) },
    serializers: { err: pino.stdSerializers.err, error: pino.stdSerializers.err },
    hooks: {
      logMethod(values, log, level) {
        if (process.env.QOR_LOG_FORMAT !== 'console') return log.apply(this, values);
        const { module = '' } = this.bindings();
        // Plain console calls, which an inspector can open and filter.
        return consoleLogger(String(module))[pino.levels.labels[level] as LogLevel](...(values as [string]));
      },
    },
  },
  { write: (line: string) => target.write(withoutHome(line)) },
);

export const createLogger = (name: string): Logger => root.child({ module: name });
