import messages from '../../i18n/messages/en/formatIpcError.ts';
import { t } from '../../i18n/runtime.ts';

export interface FormatIpcErrorOptions {
  /** Texts that a view prefers for some codes. */
  codeMap?: Readonly<Record<string, string>>;
  /** What failed, put before a message that does not say it. */
  fallbackContext?: string;
}

// A code is the name of its text in words joined by hyphens. A few codes came later, or are spelt in another way.
const general = ['formatIpcError.unknownError', 'formatIpcError.errorSuffix'];
const keys = new Map<string, string>([
  ...Object.keys(messages)
    .filter((key) => !general.includes(key))
    .map((key) => [codeOf(key), key] as const),
  ['invalid_payload', 'formatIpcError.invalidPayloadSnake'],
  ['cannot-remove-default', 'formatIpcError.cannotRemoveDefaultRoot'],
  ['preview-failed', 'formatIpcError.removalPreviewFailed'],
]);

function codeOf(key: string): string {
  return key.slice(key.indexOf('.') + 1).replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
}

export function ipcErrorMessageKey(code: string): string | undefined {
  return keys.get(code);
}

export function formatIpcError(code?: string, message?: string, options: FormatIpcErrorOptions = {}): string {
  const { codeMap, fallbackContext } = options;
  if (code) {
    const preferred = codeMap && Object.hasOwn(codeMap, code) ? codeMap[code] : undefined;
    if (preferred) return preferred;
    const key = ipcErrorMessageKey(code);
    if (key) return t(key);
  }
  const detail = message?.trim() ? message : undefined;
  const text = detail ?? (code || t('formatIpcError.unknownError'));
  if (fallbackContext) return `${fallbackContext}: ${text}`;
  return detail ?? text + t('formatIpcError.errorSuffix');
}
