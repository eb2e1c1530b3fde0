import { isStagedSendOrigin, type StagedInputOrigin } from './staged-origins.ts';

// Where a chat message or a tool argument came from, and the proof that a request followed a gesture of the user.
// Permissions, prompts and the display depend on both.
const EXTERNAL_SURFACE_ORIGINS = ['surface-user', 'tailnet-surface', 'platform-bridge'] as const;
export type ExternalSurfaceInputOrigin = (typeof EXTERNAL_SURFACE_ORIGINS)[number];

export type InputOrigin = 'user-keyboard' | 'queue-auto' | ExternalSurfaceInputOrigin | StagedInputOrigin;
export type TrustOrigin = InputOrigin | 'llm-tool-arg' | 'agent-message' | 'file-content';

export const MAX_SEND_REQUEST_ID_LENGTH = 256;

export function isUserKeyboardOrigin(value: unknown): value is 'user-keyboard' {
  return value === 'user-keyboard';
}

export function isUntaintedToolTrustOrigin(value: unknown): value is 'llm-tool-arg' | 'user-keyboard' {
  return value === 'llm-tool-arg' || value === 'user-keyboard';
}

export function isExternalSurfaceInputOrigin(value: unknown): value is ExternalSurfaceInputOrigin {
  return EXTERNAL_SURFACE_ORIGINS.some((origin) => origin === value);
}

export function isChatSendInputOrigin(value: unknown): value is InputOrigin {
  return (
    isUserKeyboardOrigin(value) ||
    value === 'queue-auto' ||
    isExternalSurfaceInputOrigin(value) ||
    isStagedSendOrigin(value)
  );
}

export function isChatSendRequestId(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= MAX_SEND_REQUEST_ID_LENGTH;
}

export const USER_KEYBOARD_REQUIRED = Object.freeze({ ok: false, error: 'user-keyboard-required' } as const);
export const BRANCH_CONTINUATION_REFUSED = Object.freeze({ ok: false, error: 'branch-continuation-refused' } as const);

// The claim that a window attaches to a mutating request. Its bridge sets `userActivation` from the one-shot token of a
// gesture; the main process can test only the claim's shape and which frame sent it.
export interface UserKeyboardIntent {
  readonly inputOrigin: 'user-keyboard';
  readonly userActivation: true;
}

export function hasUserKeyboardIntent(value: unknown): value is UserKeyboardIntent {
  if (typeof value !== 'object' || value === null) return false;
  const { inputOrigin, userActivation } = value as Partial<UserKeyboardIntent>;
  return inputOrigin === 'user-keyboard' && userActivation === true;
}

export function hasUserKeyboardIntentPayload(payload: unknown): payload is { intent: UserKeyboardIntent } {
  return (
    typeof payload === 'object' && payload !== null && 'intent' in payload && hasUserKeyboardIntent(payload.intent)
  );
}

// Work that runs later carries the proof as a token. What counts is the very object that was minted here, so a copy or a
// look-alike from another process proves nothing, and each token is good for one step.
export interface UserKeyboardIntentToken {
  readonly kind: 'verified-user-keyboard-intent';
}

const unspentTokens = new WeakSet<object>();

export function mintUserKeyboardIntent(payload: unknown): UserKeyboardIntentToken | undefined {
  if (!hasUserKeyboardIntent(payload)) return undefined;
  const token = Object.freeze({ kind: 'verified-user-keyboard-intent' } as const);
  unspentTokens.add(token);
  return token;
}

export function spendUserKeyboardIntent(token: unknown): boolean {
  return typeof token === 'object' && token !== null && unspentTokens.delete(token);
}
