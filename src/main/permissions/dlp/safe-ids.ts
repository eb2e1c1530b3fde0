import { randomUUID } from 'node:crypto';
import { CodedError } from '../../../shared/coded-error.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { UUID_PATTERN } from '../../../shared/uuid.ts';

// Ids travel to models and to other agents in texts that are searched for secrets. One that looked like a secret would
// come back masked, and name nothing any more.

/** Who may put a name before the id of a conversation. */
export const STRUCTURAL_ID_NAMESPACES = ['sub', 'a2a-wire'] as const;

const UUID_LENGTH = 36;
const MAX_ID = 256;
const MAX_ATTEMPTS = 8;
const TAGGED = new RegExp(`^(?:${STRUCTURAL_ID_NAMESPACES.join('|')})-[0-9a-f]{8}$`);

const isUnsuspicious = (text: string): boolean => maskSensitiveData(text).detections.length === 0;

function isStructuralUuid(text: string): boolean {
  const uuid = text.slice(-UUID_LENGTH);
  const prefix = text.slice(0, -UUID_LENGTH);
  return UUID_PATTERN.test(uuid) && (prefix === '' || (prefix.endsWith('-') && TAGGED.test(prefix.slice(0, -1))));
}

/** Whether an id that somebody else made may be passed on as it is. */
export const isSafeStructuralId = (value: unknown): value is string =>
  typeof value === 'string' &&
  value !== '' &&
  value.length <= MAX_ID &&
  !hasControlChars(value) &&
  (isStructuralUuid(value) || isUnsuspicious(value));

/** The first that looks like nothing secret. */
export function dlpSafeCandidate(make: (attempt: number) => string | null, attempts: number): string | null {
  for (let attempt = 0; attempt < attempts; attempt++) {
    const candidate = make(attempt);
    if (candidate !== null && isUnsuspicious(candidate)) return candidate;
  }
  return null;
}

export function createDlpSafeUuid(prefix = '', generate: () => string = randomUUID): string {
  if (!isUnsuspicious(prefix)) throw failure('dlp-safe-uuid-prefix-rejected', 'DLP rejected the identifier prefix');
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const uuid = generate();
    const candidate = prefix === '' ? uuid : `${prefix}-${uuid}`;
    if (UUID_PATTERN.test(uuid) && isSafeStructuralId(candidate)) return candidate;
  }
  throw failure('dlp-safe-uuid-exhausted', 'Could not generate a DLP-safe UUID');
}

export function createNamespacedSessionId(namespace: string, tag: string): string {
  if (/^[a-z\d]+$/.test(tag)) return createDlpSafeUuid(`${namespace}-${tag}`);
  throw failure('session-id-tag-rejected', `namespace tag must be [a-z0-9]+, got "${tag}"`);
}

const failure = (code: string, text: string) => new CodedError(code, `[${code}] ${text}`);
