/*
 * Makes the chosen model the one that answers the chat, by one of two routes. A subscription
 * runtime is switched by a single request; an API provider is first written through the settings
 * form and then, if a subscription was active, the chat is switched back to the API. Success ends
 * in a notice with a link to the chat, and a thrown error in an error notice.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { formatIpcError } from '../../format-ipc-error.ts';
import { isSubscriptionRuntimeId } from '../../../../shared/subscription-runtimes.ts';
import { useSettingsPage } from '../settings-page.ts';
import { useGoToChat } from '../use-go-to-chat.ts';
import { parseModelOptionValue } from './model-picker-options.ts';
import type { LlmTabData } from './use-llm-tab-settings.ts';

/** Lets a model answer the chat from now on. */
export function useChooseModel({ api, connections, facts }: LlmTabData): (value: string) => void {
  const { t } = useI18n();
  const { form, notify, notifySaved } = useSettingsPage();
  const goToChat = useGoToChat();

  const choose = async (value: string): Promise<void> => {
    const { providerId, model } = parseModelOptionValue(value);
    if (isSubscriptionRuntimeId(providerId)) {
      // An option may name only the provider; its empty model is then sent as undefined, and the
      // notice shows the provider id instead.
      const answer = await api.subscriptionUseForChat(providerId, model || undefined);
      if (!answer.ok) throw new Error('error' in answer ? formatIpcError(answer.error) : '');
    } else {
      const connection = connections.find(({ id }) => id === providerId);
      if (!connection?.apiVendorId) return;
      form.chooseProvider(connection.apiVendorId, connection.presetId);
      form.edit({ model });
      if (!(await form.saveSettingsTab('llm'))) return; // the view tells why
      // This comes after the save, so a refused save leaves the active subscription in charge of
      // the chat.
      if (facts.settings.llm.activeChatRuntime.kind === 'subscription') {
        const answer = await api.subscriptionUseApiForChat();
        if (!answer.ok) throw new Error(formatIpcError(answer.error, answer.message));
      }
    }
    notifySaved({
      message: t('llmTab.modelChosen', { model: model || providerId }),
      action: { label: t('llmTab.startChat'), run: goToChat },
    });
  };
  return (value) => {
    choose(value).catch((error: Error) => notify({ severity: 'error', message: error.message }));
  };
}
