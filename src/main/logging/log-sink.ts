import { attachLogTarget, createLogger, standardError } from './logger.ts';
import { createRollingLogSink } from './rolling-log-sink.ts';

const log = createLogger('boot');

/**
 * From here on the log goes to files, where the settings show it and reports find it; `echoes`: to the terminal as well.
 * Without a folder for them it stays where it was.
 */
export function attachLogFiles({ echoes = false }: { echoes?: boolean } = {}): void {
  try {
    const sink = createRollingLogSink();
    const write = (line: string) => {
      sink.write(line);
      standardError.write(line);
    };
    attachLogTarget(echoes ? { write } : sink);
    log.info({ file: sink.currentFile }, 'boot: production log file sink attached');
  } catch (error) {
    log.warn({ err: error }, 'boot: the log cannot be kept in files');
  }
}
