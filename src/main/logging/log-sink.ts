import { attachLogTarget, createLogger } from './logger.ts';
import { createRollingLogSink } from './rolling-log-sink.ts';

const log = createLogger('boot');

// From here on the log goes to files. Without a folder for them it stays where it was.
export function attachLogFiles(): void {
  try {
    const sink = createRollingLogSink();
    attachLogTarget(sink);
    log.info({ file: sink.currentFile }, 'boot: production log file sink attached');
  } catch (error) {
    log.warn({ err: error }, 'boot: the log cannot be kept in files');
  }
}
