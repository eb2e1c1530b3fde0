import { maskAuthorizationValues } from './authorization-values.ts';
import { scrubCredentialShapes } from './credential-shapes.ts';

const SHORT_ERROR_UNITS = 120;

/** Takes the credentials out of a text that a model, a log or a memory will hold. */
export function scrubSecretsForLLM(text: string): string {
  return scrubCredentialShapes(maskAuthorizationValues(text), 'broad');
}

export function scrubShortError(text: string): string {
  return scrubSecretsForLLM(text).slice(0, SHORT_ERROR_UNITS);
}

export function modelBoundCredentialKind(text: string): 'authorization-key' | 'credential' | null {
  if (maskAuthorizationValues(text) !== text) return 'authorization-key';
  return scrubSecretsForLLM(text) === text ? null : 'credential';
}
