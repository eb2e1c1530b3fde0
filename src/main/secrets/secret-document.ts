/*
 * Turns the text of the secret document into a checked state and back. Parsing yields one of three
 * kinds: absent, today's form, or the old flat map when the caller allows it; whatever does not
 * fit is refused as a whole. The writer sorts the keys and fixes the layout, and the identity is a
 * digest of the text together with its counter. No decryption happens here, so ciphertexts are
 * checked for their form alone.
 */
import { sha256Hex } from '../files/digest.ts';
import { hasExactKeys, isRecord } from '../../shared/is-record.ts';
import { SecretDocumentValidationError } from './secret-encryption.ts';

// The text of the document that holds all secrets. One content has exactly one text, so that comparing texts tells
// whether anything changed.
export interface SecretEntry {
  readonly encoding: 'safe-storage' | 'external-key' | 'plain-development';
  /**
   * Base64 for the two encrypted encodings, the secret itself for `plain-development`.
   */
  readonly value: string;
}

export interface SecretDocument {
  /** Grows with each commit; absent in a document that was never committed. */
  mutation?: number;
  readonly entries: Map<string, SecretEntry>;
}

export interface DocumentState {
  readonly kind: 'canonical' | 'legacy' | 'absent';
  readonly document: SecretDocument;
  /**
   * The text exactly as it was read, undefined just when the kind is `absent`.
   */
  readonly raw: string | undefined;
}

export interface SecretDocumentIdentity {
  readonly fingerprint: string;
  /**
   * Null when the document carries no counter.
   */
  readonly mutation: number | null;
}

const MAX_KEY_LENGTH = 1024;
const LEGACY_PLAIN_PREFIX = 'plain:';

export function assertSecretKey(key: unknown): asserts key is string {
  if (!isSecretKey(key)) throw new SecretDocumentValidationError('Secret document contains an invalid key');
}

/**
 * A key of 1024 UTF-16 units passes, one of 1025 does not; the empty string and a NUL character
 * are refused.
 */
const isSecretKey = (key: unknown): key is string =>
  typeof key === 'string' && key.length > 0 && key.length <= MAX_KEY_LENGTH && !key.includes('\0');

/**
 * The map is new but the entries are shared, which is enough because they are replaced and not
 * edited.
 */
export const copyDocument = ({ mutation, entries }: SecretDocument): SecretDocument => ({
  ...(mutation !== undefined && { mutation }),
  entries: new Map(entries),
});

/**
 * Taken over the raw text, so a file whose layout alone was edited by hand also gets a new
 * fingerprint.
 */
export const identityOf = ({ document, raw }: DocumentState): SecretDocumentIdentity | null =>
  raw === undefined ? null : { fingerprint: sha256Hex(raw), mutation: document.mutation ?? null };

/** Written by hand, because an object would put keys that look like numbers before all others. */
export function serializeDocument({ mutation, entries }: SecretDocument): string {
  // Sorted by UTF-16 units, so `10` comes before `9`, and `9` before `__proto__`.
  const keys = [...entries.keys()].sort();
  const rows = keys.map((key) => {
    const { encoding, value } = entries.get(key)!;
    // Line breaks inside a value are escaped by `JSON.stringify`, so the replacement indents the
    // layout and never alters a secret.
    return `    ${JSON.stringify(key)}: ${JSON.stringify({ encoding, value }, null, 2).replaceAll('\n', '\n    ')}`;
  });
  const members = [
    '  "version": 1',
    ...(mutation === undefined ? [] : [`  "mutation": ${mutation}`]),
    rows.length === 0 ? '  "entries": {}' : `  "entries": {\n${rows.join(',\n')}\n  }`,
  ];
  return `{\n${members.join(',\n')}\n}\n`;
}

export function parseDocument(raw: string | undefined, { allowLegacy = false } = {}): DocumentState {
  if (raw === undefined) return { kind: 'absent', document: { entries: new Map() }, raw };
  const value = parseJson(raw);
  // A flat map that uses `version` or `entries` as a key is taken for today's form and refused
  // there. Without `allowLegacy`, as in ordinary reads, a flat document is refused as well.
  const isLegacy = allowLegacy && !(isRecord(value) && ('version' in value || 'entries' in value));
  return isLegacy
    ? { kind: 'legacy', document: readLegacy(value), raw }
    : { kind: 'canonical', document: readCanonical(value), raw };
}

function parseJson(raw: string): unknown {
  try {
    return JSON.parse(raw) as unknown;
  } catch {
    // The parser's own message quotes the text, and the text may hold secrets.
    throw new SecretDocumentValidationError('Secret document contains invalid JSON');
  }
}

function readCanonical(value: unknown): SecretDocument {
  const known = new Set(['version', 'mutation', 'entries']);
  if (!isRecord(value) || !Object.keys(value).every((name) => known.has(name)) || value.version !== 1) {
    throw new SecretDocumentValidationError('Invalid versioned secret document');
  }
  const { mutation, entries } = value;
  if (!isRecord(entries)) throw new SecretDocumentValidationError('Invalid versioned secret document');
  // Asks for the name and not the value, so `"mutation": null` is an error and not a missing
  // counter. A counter of 0 is refused, as the first commit writes 1.
  if ('mutation' in value && !(Number.isSafeInteger(mutation) && (mutation as number) >= 1)) {
    throw new SecretDocumentValidationError('Invalid secret document mutation counter');
  }
  return {
    ...(mutation !== undefined && { mutation: mutation as number }),
    entries: new Map(
      Object.entries(entries).map(([key, entry]) => {
        // The key is checked before its entry. `JSON.parse` makes `__proto__` an ordinary own
        // property, so it arrives here like any other name.
        assertSecretKey(key);
        return [key, readEntry(entry)];
      }),
    ),
  };
}

function readEntry(entry: unknown): SecretEntry {
  if (!isRecord(entry) || !hasExactKeys(entry, ['encoding', 'value']) || typeof entry.value !== 'string') {
    throw new SecretDocumentValidationError('Secret document contains an invalid entry');
  }
  const { encoding, value } = entry;
  switch (encoding) {
    case 'safe-storage':
    case 'external-key':
      if (isCanonicalBase64(value)) return { encoding, value };
      throw new SecretDocumentValidationError('Secret document contains invalid ciphertext encoding');
    case 'plain-development':
      // Plain text has no form to check, and may be empty.
      return { encoding, value };
    default:
      throw new SecretDocumentValidationError('Secret document contains an invalid entry encoding');
  }
}

/** Before entries had encodings, the file was a flat map of texts. */
function readLegacy(value: unknown): SecretDocument {
  if (!isRecord(value)) throw new SecretDocumentValidationError('Invalid legacy secret document');
  const entries = new Map<string, SecretEntry>();
  for (const [key, text] of Object.entries(value)) {
    assertSecretKey(key);
    if (typeof text !== 'string') {
      throw new SecretDocumentValidationError('Legacy secret document must be a flat string map');
    }
    // `plain:one` becomes `one`. The prefix cannot be mistaken for a ciphertext, since a colon
    // does not occur in Base64.
    if (text.startsWith(LEGACY_PLAIN_PREFIX)) {
      entries.set(key, { encoding: 'plain-development', value: text.slice(LEGACY_PLAIN_PREFIX.length) });
    } else if (isCanonicalBase64(text)) {
      entries.set(key, { encoding: 'safe-storage', value: text });
    } else {
      throw new SecretDocumentValidationError('Legacy secret document contains invalid ciphertext encoding');
    }
  }
  // No counter, so the first commit of the migrated document gets 1.
  return { entries };
}

/**
 * `Buffer.from` tolerates missing padding and skips foreign characters, so the text is encoded
 * again and compared. `aHVudGVyMg==` comes back unchanged and passes; without its `==` it comes
 * back longer and is refused. The empty text would equal itself and has to be excluded by hand.
 */
const isCanonicalBase64 = (text: string): boolean =>
  text !== '' && Buffer.from(text, 'base64').toString('base64') === text;
