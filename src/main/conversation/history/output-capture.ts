import type { OutputCaptureMeta, OutputCaptureReason } from '../../../shared/chat-message.ts';

// A row may point to output that was captured to disk. The pointer comes back from a transcript file, so it is
// believed only when every figure in it fits the others.

/** The largest text or capture that the session store keeps for one tool result. */
export const TOOL_RESULT_BYTE_CAP = 32 * 1024 * 1024;
export const CAPTURE_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;

const SHA256_PATTERN = /^[0-9a-f]{64}$/;
const FIELDS = new Set([
  'version',
  'captureId',
  'status',
  'reason',
  'capturedBytes',
  'observedBytes',
  'capturedChars',
  'sha256',
]);
const REASONS = new Set<unknown>([
  'artifact-limit',
  'queue-limit',
  'session-limit',
  'write-failed',
  'interrupted',
] satisfies OutputCaptureReason[]);

export function parseOutputCaptureMeta(value: unknown): OutputCaptureMeta | undefined {
  try {
    return parse(value);
  } catch {
    return undefined; // a value that cannot be read is no capture
  }
}

function parse(value: unknown): OutputCaptureMeta | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined;
  if (Object.keys(value).some((key) => !FIELDS.has(key))) return undefined;
  const { version, captureId, status, reason, capturedBytes, observedBytes, capturedChars, sha256 } =
    value as Partial<OutputCaptureMeta>;
  if (version !== 1 || typeof captureId !== 'string' || !CAPTURE_ID_PATTERN.test(captureId)) return undefined;
  if (!isCount(capturedBytes) || !isCount(observedBytes) || !isCount(capturedChars)) return undefined;
  if (capturedBytes > TOOL_RESULT_BYTE_CAP || observedBytes < capturedBytes || capturedChars > capturedBytes) {
    return undefined;
  }

  if (status === 'complete') {
    if (reason !== undefined || capturedBytes !== observedBytes) return undefined;
  } else if (status === 'partial' || status === 'unavailable') {
    if (!REASONS.has(reason) || (status === 'partial' && capturedBytes === 0)) return undefined;
  } else {
    return undefined;
  }

  if (status === 'unavailable') {
    if (capturedBytes !== 0 || capturedChars !== 0 || sha256 !== undefined) return undefined;
  } else if (typeof sha256 !== 'string' || !SHA256_PATTERN.test(sha256)) {
    return undefined;
  }

  return {
    version,
    captureId,
    status,
    ...(reason !== undefined && { reason }),
    capturedBytes,
    observedBytes,
    capturedChars,
    ...(sha256 !== undefined && { sha256 }),
  };
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
