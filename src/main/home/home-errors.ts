import { CodedError } from '../../shared/coded-error.ts';

export const QOR_HOME_BOUNDARY_UNVERIFIED_ERROR_CODE = 'qor-home-boundary-unverified';

export type QorHomeRefusal = 'permissions' | 'recovery';

/** A file of the home was read while it waits for the user's review. */
export class QorHomeConfigurationUntrustedError extends CodedError {
  readonly path: string;

  constructor(path: string) {
    super('home-configuration-untrusted', `${path} waits for your review and is not used until then`);
    this.name = 'QorHomeConfigurationUntrustedError';
    this.path = path;
  }
}

const REFUSALS: Readonly<Record<QorHomeRefusal | 'pending', string>> = {
  pending: 'its present content waits for your review',
  permissions: 'other accounts can change the Qor folder',
  recovery: 'the configuration folder needs to be repaired first',
};

/** Callers that can keep a change for the session catch it and say so. */
export class QorHomeConfigurationRefusedWriteError extends CodedError {
  readonly path: string;
  readonly writer: string;
  readonly reason: QorHomeRefusal | 'pending';

  constructor(path: string, writer: string, reason: QorHomeRefusal | 'pending') {
    super('home-folder-refused', `Qor did not ${writer}: ${REFUSALS[reason]} (${path})`);
    this.name = 'QorHomeConfigurationRefusedWriteError';
    this.path = path;
    this.writer = writer;
    this.reason = reason;
  }
}

/** The configuration could not be proven to be the user's own: nobody may read on as if it were. */
export class QorHomeBoundaryError extends CodedError {
  readonly path: string;

  constructor(path: string, message: string, options?: ErrorOptions) {
    super(QOR_HOME_BOUNDARY_UNVERIFIED_ERROR_CODE, message, options);
    this.name = 'QorHomeBoundaryError';
    this.path = path;
  }
}

export function asBoundaryError(path: string, error: unknown): QorHomeBoundaryError {
  if (error instanceof QorHomeBoundaryError) return error;
  const text = error instanceof Error ? error.message : '';
  return new QorHomeBoundaryError(path, text || 'Verification failed', { cause: error });
}
