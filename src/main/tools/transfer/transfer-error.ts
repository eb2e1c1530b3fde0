/*
 * Gives the failures of a transfer a fixed set of codes and turns whatever was thrown into a code
 * and a message for the result.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';

type TransferErrorCode =
  | 'source-destination-overlap'
  | 'destination-exists'
  | 'invalid-destination-parent'
  | 'path-denied'
  | 'limit-exceeded'
  | 'unsupported-entry'
  | 'cancelled'
  | 'source-changed'
  /** Something is not what it was when the transfer saw it last. */
  | 'entry-changed'
  | 'invalid-archive';

export class TransferError extends CodedError {
  /**
   * Declared for its type only. A real field here could reset the code that the base constructor
   * has set.
   */
  declare readonly code: TransferErrorCode;

  constructor(code: TransferErrorCode, message: string, options?: ErrorOptions) {
    super(code, message, options);
    this.name = 'TransferError';
  }
}

export const changed = (message: string): TransferError => new TransferError('entry-changed', message);
export const cancelled = (): TransferError => new TransferError('cancelled', 'File transfer was cancelled');

export function transferFailure(error: unknown): { code: string; message: string } {
  // System errors keep their own code, such as EACCES. Anything without a code, even a thrown
  // undefined, becomes transfer-failed.
  const code = error instanceof CodedError ? error.code : (error as NodeJS.ErrnoException | undefined)?.code;
  return { code: code ?? 'transfer-failed', message: errorMessageOf(error) };
}
