/*
 * Builds, reads and checks the references that tie a rerun to one denied call. Creation turns
 * input and project folder into SHA-256 digests and passes the result through the same reader that
 * checks stored values, so both obey one set of rules. The folder digest is later compared with
 * the folder's present identity, once when a rerun is bound and again whenever the binding's check
 * is called.
 */
import { isAbsolute } from 'node:path';
import { isChatSendInputOrigin, type TrustOrigin } from '../../../shared/chat-origin.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { parseStrictJsonText } from '../../../shared/strict-json.ts';
import { isValidToolUseId } from '../../../shared/tool-use-id.ts';
import { hasControlChars } from '../../../shared/display-safe-text.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { sha256Hex } from '../../files/digest.ts';
import { folderIdentityOf } from '../../permissions/folder-identity.ts';
import type { ReplayRootBinding } from '../contracts.ts';
import { assertJsonInput } from '../input-check.ts';

// Names a denied call, so that the user can run exactly this one again: same tool, same input, same project. It holds
// digests only, and is checked like any other value that was stored.

export interface ReplayOrigin {
  readonly trustOrigin: TrustOrigin;
  readonly otherPrincipal: boolean;
  readonly remoteController: boolean;
  readonly overlayTriggerOrigin?: string;
}

export interface ReplayReference {
  readonly toolUseId: string;
  /**
   * Taken over the canonical form of the input, so a stored input can be compared without keeping
   * it here.
   */
  readonly inputDigest: string;
  readonly rootDigest: string;
  readonly pluginId?: string;
  readonly mcpServerId?: string;
  readonly replayOrigin?: ReplayOrigin;
}

/**
 * 1,048,576 bytes, measured on the JSON text in UTF-8. A text of exactly this size still passes.
 */
const MAX_INPUT_BYTES = 1024 * 1024;
const MAX_TRIGGER_ORIGIN_CHARS = 256;
const DIGEST = /^[0-9a-f]{64}$/;

const READING_LIMITS = {
  maxDepth: 64,
  maxNodes: 100_000,
  maxObjectMembers: 100_000,
  maxArrayItems: 100_000,
  forbiddenKeys: new Set<string>(),
  rejectNonFiniteNumbers: true,
  // Throws so that reading stops at once; createReplayReference catches it and answers undefined.
  fail: (): never => {
    throw new Error('Invalid replay input');
  },
};

/** Answers nothing for a call that cannot be run again as it was. */
export function createReplayReference(
  input: unknown,
  {
    cwd,
    ...fields
  }: { cwd: string } & Pick<ReplayReference, 'toolUseId' | 'pluginId' | 'mcpServerId' | 'replayOrigin'>,
): ReplayReference | undefined {
  try {
    if (!isRecord(input)) return undefined;
    assertJsonInput(input);
    const text = JSON.stringify(input);
    const rootDigest = rootDigestOf(cwd);
    if (Buffer.byteLength(text) > MAX_INPUT_BYTES || rootDigest === undefined) return undefined;
    // The digest is taken from the text parsed back, not from the live object, so it covers what
    // JSON keeps of the input. Whoever compares digests must go through this same path, as a
    // different serialization would not match.
    const inputDigest = sha256Hex(canonicalStringify(parseStrictJsonText(text, READING_LIMITS)));
    return readReplayReference({ ...fields, inputDigest, rootDigest });
  } catch {
    return undefined;
  }
}

/**
 * Copies the known fields into a new object, so extra ones are dropped, while one malformed field
 * refuses the whole value. The input is unknown because references also come back from outside the
 * process's own types.
 */
export function readReplayReference(value: unknown): ReplayReference | undefined {
  if (!isRecord(value)) return undefined;
  const { toolUseId, inputDigest, rootDigest, pluginId, mcpServerId, replayOrigin } = value;
  if (!isValidToolUseId(toolUseId) || !isDigest(inputDigest) || !isDigest(rootDigest)) return undefined;
  if (!isTextOrAbsent(pluginId) || !isTextOrAbsent(mcpServerId)) return undefined;
  const origin = replayOrigin === undefined ? undefined : readReplayOrigin(replayOrigin);
  // An absent origin is allowed, but one that is present and malformed is not treated as absent:
  // that would hide from the caller that the origin was damaged.
  if (replayOrigin !== undefined && !origin) return undefined;
  return {
    toolUseId,
    inputDigest,
    rootDigest,
    ...(pluginId !== undefined && { pluginId }),
    ...(mcpServerId !== undefined && { mcpServerId }),
    ...(origin && { replayOrigin: origin }),
  };
}

function readReplayOrigin(value: unknown): ReplayOrigin | undefined {
  if (!isRecord(value)) return undefined;
  const { trustOrigin, otherPrincipal, remoteController, overlayTriggerOrigin } = value;
  if (!isTrustOrigin(trustOrigin) || typeof otherPrincipal !== 'boolean' || typeof remoteController !== 'boolean') {
    return undefined;
  }
  if (overlayTriggerOrigin !== undefined && !isTriggerOrigin(overlayTriggerOrigin)) return undefined;
  return { trustOrigin, otherPrincipal, remoteController, ...(overlayTriggerOrigin && { overlayTriggerOrigin }) };
}

const isDigest = (value: unknown): value is string => typeof value === 'string' && DIGEST.test(value);
const isTextOrAbsent = (value: unknown): value is string | undefined =>
  value === undefined || typeof value === 'string';

const isTrustOrigin = (value: unknown): value is TrustOrigin =>
  isChatSendInputOrigin(value) || value === 'llm-tool-arg' || value === 'agent-message' || value === 'file-content';

/**
 * Accepts 1 to 256 UTF-16 units without control characters. As the empty string is refused here,
 * the truthiness test in readReplayOrigin drops nothing but an absent value.
 */
export const isTriggerOrigin = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_TRIGGER_ORIGIN_CHARS && !hasControlChars(value);

/** Another folder under the same name is another project. */
function rootDigestOf(root: string): string | undefined {
  // A relative path would depend on the working directory of the process, so it gets no identity
  // and hence no digest.
  const identity = isAbsolute(root) ? folderIdentityOf(root) : undefined;
  return identity && sha256Hex(canonicalStringify(['replay-root', identity.realPath, identity.file]));
}

export const ROOT_CHANGED = 'The replay project root changed';

/**
 * Answers undefined if the folder already differs. Otherwise check looks at the disk anew each
 * time, since the folder can be swapped between binding and running; it resolves to undefined when
 * all is well and to the message when not. A root that has no digest never matches, because
 * rootDigest is a string.
 */
export function bindReplayRoot(root: string, rootDigest: string): ReplayRootBinding | undefined {
  const holds = () => rootDigestOf(root) === rootDigest;
  return holds() ? { rootDigest, check: async () => (holds() ? undefined : ROOT_CHANGED) } : undefined;
}
