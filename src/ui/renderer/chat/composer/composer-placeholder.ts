/*
 * Picks the composer's hint from the state of the pane, where the first fact that applies wins:
 * obstacles to chatting come before replies and streaming.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import { shortcutLabel } from '../../hooks/shortcut-store.ts';
import { isDarwinPlatform } from '../../qor-api.ts';

export interface PlaceholderFacts {
  subscriptionPending: boolean;
  subscriptionUnavailable: boolean;
  /** Nothing while it is not known. */
  hasApiKey: boolean | undefined;
  suggestedReplies: boolean;
  streaming: boolean;
}

export function composerPlaceholder(facts: PlaceholderFacts, t: Translate): string {
  if (facts.subscriptionPending) return t('subscriptionProvidersSection.statusChecking');
  if (facts.subscriptionUnavailable) return t('formatIpcError.subscriptionChatUnavailable');
  // Compared with false on purpose: undefined means not known yet, and must not claim that the key
  // is missing.
  if (facts.hasApiKey === false) return t('composerPlaceholder.apiKeyMissing');
  if (facts.suggestedReplies) return '';
  if (facts.streaming) {
    // Without a label for the shortcut, the hint gets an empty string.
    return t('composerPlaceholder.streamingHint', { shortcut: shortcutLabel('composer.sendNow') ?? '' });
  }
  return t('composerPlaceholder.defaultHint', { pasteModifier: isDarwinPlatform() ? '⌘' : 'Ctrl' });
}
