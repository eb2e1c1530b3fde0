/*
 * Turns a trust origin into text in the current language, or into its bare name where no label is
 * known.
 */
import type { TrustOrigin } from '../shared/chat-origin.ts';
import { stagedOriginFor } from '../shared/staged-origins.ts';
import { t } from './runtime.ts';

const labelKeys = new Map<TrustOrigin, string>([
  ['user-keyboard', 'trustOriginLabel.userKeyboard'],
  ['llm-tool-arg', 'trustOriginLabel.llmToolArg'],
  ['file-content', 'trustOriginLabel.fileContent'],
  ['surface-user', 'trustOriginLabel.surfaceUser'],
  ['tailnet-surface', 'trustOriginLabel.tailnetSurface'],
  ['platform-bridge', 'trustOriginLabel.platformBridge'],
]);

// An origin without a label of its own is shown by its name.
export function formatTrustOriginLabel(origin?: TrustOrigin): string {
  if (!origin) return t('trustOriginLabel.unknown');
  // The key of a staged origin wins over the table's, so an entry here for such an origin would
  // have no effect.
  const key = stagedOriginFor(origin)?.labelKey ?? labelKeys.get(origin);
  return key ? t(key) : origin;
}
