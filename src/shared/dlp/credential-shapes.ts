import { CREDENTIAL_FORMATS } from './credential-formats.ts';
import { REDACTED_BEARER, REDACTED_JWT, REDACTED_PRIVATE_KEY, REDACTED_TOKEN } from './redaction-marker.ts';
import { replaceWholeMatches } from './whole-matches.ts';

// Credentials that can be told by their look alone. The order matters: a bearer token that is a JWT counts as a bearer
// token, and a key next to its id is seen before the id is gone.
const TOKEN_CHARACTERS = String.raw`[A-Za-z0-9._~+/=-]+`;
const TOKEN_NAMES = 'token|api[_-]?key|access[_-]?token|refresh[_-]?token';
const FIELD_NAMES = `${TOKEN_NAMES}|x-api-key|x-auth-token|aws[_-]?secret[_-]?access[_-]?key`;

const PRECISE_SHAPES: readonly [RegExp, string][] = [
  [/-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----[^]*?(?:-----END [A-Z0-9 ]*PRIVATE KEY-----|$)/g, REDACTED_PRIVATE_KEY],
  [new RegExp(String.raw`((?:x-api-key|x-auth-token)\s*:\s*)${TOKEN_CHARACTERS}`, 'gi'), `$1${REDACTED_TOKEN}`],
  [new RegExp(String.raw`\bbearer\s+${TOKEN_CHARACTERS}`, 'gi'), REDACTED_BEARER],
  [new RegExp(String.raw`([?&](?:${TOKEN_NAMES})=)[^&\s]+`, 'gi'), `$1${REDACTED_TOKEN}`],
  [new RegExp(String.raw`(["'](?:${FIELD_NAMES})["']\s*:\s*["'])[^"']+`, 'gi'), `$1${REDACTED_TOKEN}`],
];

const JWT = /\beyJ[\w-]{5,}(?<proof>\.[\w-]{5,}\.[\w-]{5,}\b)?/g;

const AWS_SHAPES: readonly [RegExp, string][] = [
  [/\bAKIA[A-Z0-9]{16}([\s:=,]+)[A-Z0-9/+=]{40}(?![A-Z0-9/+=])/gi, `${REDACTED_TOKEN}$1${REDACTED_TOKEN}`],
  [/\b(AWS_SECRET_ACCESS_KEY\s*[:=]\s*["']?)[A-Z0-9/+=]{40}/gi, `$1${REDACTED_TOKEN}`],
];

// A model can do without a word that only might be a key, so its text loses these too.
const BROAD_SHAPES: readonly RegExp[] = [
  /\bgh[pousr]_\w{20,}\b/gi,
  /\bgithub_pat_\w{20,}\b/gi,
  /\bxox[bp]-[A-Z0-9-]{10,}\b/gi,
  /\bxapp-[A-Z0-9-]{10,}\b/gi,
  /\bAKIA[A-Z0-9]{16}\b/gi,
  /\bAIza[\w-]{20,}\b/gi,
  /\b(?:sk|pk|rk|proj|test|live)-[\w-]{8,}\b/gi,
];

export function scrubCredentialShapes(text: string, mode: 'broad' | 'precise'): string {
  let scrubbed = replaceAllShapes(text, PRECISE_SHAPES);
  scrubbed = replaceWholeMatches(scrubbed, JWT, () => REDACTED_JWT);
  scrubbed = replaceAllShapes(scrubbed, AWS_SHAPES);
  for (const { pattern } of CREDENTIAL_FORMATS) {
    scrubbed = replaceWholeMatches(scrubbed, pattern, () => REDACTED_TOKEN);
  }
  if (mode === 'precise') return scrubbed;
  return BROAD_SHAPES.reduce((rest, shape) => rest.replace(shape, REDACTED_TOKEN), scrubbed);
}

function replaceAllShapes(text: string, shapes: readonly [RegExp, string][]): string {
  return shapes.reduce((rest, [shape, replacement]) => rest.replace(shape, replacement), text);
}
