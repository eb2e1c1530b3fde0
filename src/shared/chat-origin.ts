// The proof of a user's gesture that a request of a window carries to the main process.
export interface UserKeyboardIntent {
  inputOrigin: 'user-keyboard';
  userActivation: boolean;
}

export const USER_KEYBOARD_REQUIRED = Object.freeze({ ok: false, error: 'user-keyboard-required' } as const);

const isRecord = (value: unknown): value is Record<string, unknown> => typeof value === 'object' && value !== null;

export const hasUserKeyboardIntent = (value: unknown): boolean =>
  isRecord(value) && value['inputOrigin'] === 'user-keyboard' && value['userActivation'] === true;

export const hasUserKeyboardIntentPayload = (payload: unknown): boolean =>
  isRecord(payload) && hasUserKeyboardIntent(payload['intent']);
