/*
 * Turns whatever a failed boot threw into a small record whose texts have all passed through
 * scrub. If reading or scrubbing the error throws in turn, a fixed record with redacted texts
 * takes its place, so the reporting does not fail as well.
 */
import pino from 'pino';
import { scrubDiagnosticSecrets as scrub } from '../../shared/dlp/diagnostics.ts';
import { REDACTED_DIAGNOSTIC } from '../../shared/dlp/redaction-marker.ts';

// A boot that fails is reported on screen and in the log, where its texts must not carry what the settings hold.
export interface BootstrapFailure {
  readonly name: string;
  readonly message: string;
  readonly stack?: string;
  readonly code?: string;
}

export function serializeBootstrapFailure(value: unknown): BootstrapFailure {
  const record = (fields: BootstrapFailure): BootstrapFailure => Object.assign(Object.create(null), fields);
  try {
    // A thrown text becomes the message, but any other value that is no Error is replaced by a
    // fixed phrase and its content dropped.
    const error =
      value instanceof Error ? value : new Error(typeof value === 'string' ? value : 'Unknown bootstrap failure');
    const { type, message, stack } = pino.stdSerializers.err(error);
    const code = (error as NodeJS.ErrnoException).code as unknown;
    return record({
      name: scrub(type),
      message: scrub(message),
      ...(typeof stack === 'string' && { stack: scrub(stack) }),
      ...(typeof code === 'string' && { code: scrub(code) }),
    });
  } catch {
    return record({ name: 'Error', message: REDACTED_DIAGNOSTIC, stack: REDACTED_DIAGNOSTIC });
  }
}
