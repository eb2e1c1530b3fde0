import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';

// One sign-in of the user, which may end in the window or anywhere else: whichever comes first counts.
const log = createLogger('oauth-login');

/** "closed": by the user. */
export type LoginCancelReason = 'failed' | 'closed' | 'timed-out';

export interface LoginWindowOptions {
  /** Settles when the sign-in has ended elsewhere: nobody needs the window any more. */
  readonly completion: Promise<void>;
  readonly timeoutMs: number;
  readonly onCancel: (reason?: LoginCancelReason) => void;
}

export type OpenLogin = (url: string, options: LoginWindowOptions) => Promise<unknown>;

export class LoginCancelledError extends Error {
  readonly reason: LoginCancelReason;

  constructor(reason: LoginCancelReason) {
    super(`The sign-in was not finished (${reason})`);
    this.name = 'LoginCancelledError';
    this.reason = reason;
  }
}

export class OAuthLoginAttempt {
  opened = false;
  finished = false;
  readonly completion: Promise<void>;
  readonly #complete: () => void;

  constructor() {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.completion = promise;
    this.#complete = resolve;
  }

  finish(): void {
    this.finished = true;
    this.#complete();
  }

  open(url: string, openLogin: OpenLogin, timeoutMs: number, onCancel: (reason: LoginCancelReason) => void): void {
    if (this.opened || this.finished) return;
    this.opened = true;
    const cancel = (reason: LoginCancelReason = 'failed') => {
      if (this.finished) return;
      this.finish();
      onCancel(reason);
    };
    setImmediate(() => {
      if (this.finished) return;
      const open = async () => openLogin(url, { completion: this.completion, timeoutMs, onCancel: cancel });
      open().catch((error: unknown) => {
        if (this.finished) return;
        log.warn('the sign-in page could not be shown: %s', errorMessageOf(error));
        cancel(error instanceof LoginCancelledError ? error.reason : 'failed');
      });
    });
  }
}

/** Google lets nobody sign in within another application, and says so on a page of its own. */
export function isDisallowedUserAgentError(address: string): boolean {
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) return false;
  if (url.hostname !== 'accounts.google.com' || url.pathname !== '/signin/oauth/error') return false;
  const error = url.searchParams.get('authError') ?? '';
  return [error, Buffer.from(error, 'base64url').toString()].some((text) => text.includes('disallowed_useragent'));
}
