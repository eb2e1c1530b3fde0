import type { GestureProof } from '../contract/types/chat.ts';

// Only the person at this keyboard may cause certain requests. The main process cannot see key presses, so a request
// carries what the page's own user activation says: as it is at the call, or as it was when the page captured a token.

export interface UserIntentToken {
  readonly inputOrigin: 'user-keyboard';
  /** Empty when nobody had pressed a key or clicked. */
  readonly token: string;
}

export const USER_KEYBOARD_INTENT_TTL_MS = 5000;

const expiries = new Map<string, number>();

export const hasActiveUserGesture = (): boolean =>
  (navigator as { userActivation?: { isActive: boolean } }).userActivation?.isActive === true;

/** Called inside the key or click handler, before anything is awaited: the activation lapses soon after. */
export function captureUserKeyboardIntent(): UserIntentToken {
  if (!hasActiveUserGesture()) return { inputOrigin: 'user-keyboard', token: '' };
  const now = Date.now();
  pruneExpiredUserKeyboardIntents(now);
  const token = crypto.randomUUID();
  expiries.set(token, now + USER_KEYBOARD_INTENT_TTL_MS);
  return { inputOrigin: 'user-keyboard', token };
}

function pruneExpiredUserKeyboardIntents(now: number): void {
  for (const [token, expiry] of expiries) {
    if (expiry <= now) expiries.delete(token);
  }
}

/** True once for a token that is still fresh. What the page hands over is checked, not trusted. */
export function consumeUserKeyboardIntent(intent: unknown): boolean {
  const { inputOrigin, token } = (intent ?? {}) as Partial<UserIntentToken>;
  if (inputOrigin !== 'user-keyboard' || typeof token !== 'string' || token === '') return false;
  const expiry = expiries.get(token);
  expiries.delete(token);
  return expiry !== undefined && expiry > Date.now();
}

export const spentProof = (intent: unknown): GestureProof => ({
  inputOrigin: 'user-keyboard',
  userActivation: consumeUserKeyboardIntent(intent),
});

export const ipcUserKeyboardIntent = (): GestureProof => ({
  inputOrigin: 'user-keyboard',
  userActivation: hasActiveUserGesture(),
});
