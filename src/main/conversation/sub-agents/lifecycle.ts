import { errorMessageOf } from '../../../shared/error-message.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('sub-agents');

type Callback = 'on-linked' | 'on-ready' | 'on-activity' | 'on-error' | 'on-terminal';

/** Whoever watches a child must not be able to break it. */
export function callLifecycle(tag: Callback, call: () => unknown): void {
  const failed = (error: unknown) =>
    log.warn('sub-agent lifecycle callback failed (%s): %s', tag, errorMessageOf(error));
  try {
    Promise.resolve(call()).catch(failed);
  } catch (error) {
    failed(error);
  }
}
