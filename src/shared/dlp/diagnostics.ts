import { errorMessageOf } from '../error-message.ts';
import { maskAuthorizationValues } from './authorization-values.ts';
import { redactCredentialAssignments } from './credential-assignments.ts';
import { scrubCredentialShapes } from './credential-shapes.ts';
import { REDACTED_CREDENTIALS, REDACTED_DIAGNOSTIC } from './redaction-marker.ts';

// Error messages, command lines and pieces of settings show credentials in forms that no fixed shape catches.
const URL_USERINFO = /(?<![a-z0-9+.-])([a-z][a-z0-9+.-]*):\/\/([^\s/?#]*)@/gi;
const BARE_USERINFO = /(?<=^|[\s"'(<=,;])[^\s"'()<>/?#=,;]+@(?=[a-z0-9[])/gim;
const SSH_ACCOUNT = /^[A-Za-z0-9._~][A-Za-z0-9._~-]*$/;

/** The user name of a web address can itself be a token; that of a git host over SSH is no secret. */
export function userinfoHidesCredential(userinfo: string, scheme?: string): boolean {
  if (
    scheme
      ?.toLowerCase()
      .split('+')
      .some((part) => part === 'http' || part === 'https')
  )
    return true;
  try {
    return !SSH_ACCOUNT.test(decodeURIComponent(userinfo));
  } catch {
    return true;
  }
}

export function scrubDiagnosticSecretsStrict(text: string): string {
  if (typeof text !== 'string') throw new TypeError('only text can be scrubbed');
  const withoutUserinfo = maskAuthorizationValues(text)
    .replace(URL_USERINFO, (whole, scheme: string, userinfo: string) =>
      userinfoHidesCredential(userinfo, scheme) ? `${scheme}://${REDACTED_CREDENTIALS}@` : whole,
    )
    .replace(BARE_USERINFO, (whole) =>
      userinfoHidesCredential(whole.slice(0, -1)) ? `${REDACTED_CREDENTIALS}@` : whole,
    );
  return scrubCredentialShapes(redactCredentialAssignments(withoutUserinfo), 'precise');
}

/** A text that cannot be scrubbed is not shown at all. */
export function scrubDiagnosticSecrets(value: unknown): string {
  try {
    return scrubDiagnosticSecretsStrict(value as string);
  } catch (error) {
    const about = typeof value === 'string' ? `${value.length} chars` : typeof value;
    console.warn(`[dlp] diagnostic scrubber failed closed (${about}): ${errorMessageOf(error)}`);
    return REDACTED_DIAGNOSTIC;
  }
}

export function holdsCredential(text: string): boolean {
  return scrubDiagnosticSecrets(text) !== text;
}
