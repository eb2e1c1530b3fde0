import { useEffect, useMemo, useState } from 'react';
import type { LlmSettings } from '../../../../../shared/models/llm-settings.ts';
import { canUseLlmVendorWithoutApiKey, getLlmVendorSettings } from '../../../../../shared/models/vendor-settings.ts';
import type { QorApi } from '../../../qor-api.ts';

/** What answers the chat: a plan of the user, a provider behind a key, or nobody. */
export type ActiveChatModel =
  | { readonly kind: 'subscription'; readonly provider: string }
  | { readonly kind: 'none'; readonly reason: 'no-connected-provider' }
  | { readonly kind: 'api' };

const API: ActiveChatModel = { kind: 'api' };
const NOBODY: ActiveChatModel = { kind: 'none', reason: 'no-connected-provider' };

export const lacksProvider = (model: ActiveChatModel | undefined): boolean => model?.kind === 'none';

/** The same record as long as the same answers; nothing until that is known. */
export function useActiveChatModel(api: Pick<QorApi, 'hasApiKey'>, llm: LlmSettings): ActiveChatModel | undefined {
  const { activeChatRuntime: runtime, provider } = llm;
  const plan = runtime.kind === 'subscription' ? runtime.provider : undefined;
  const needsKey = !plan && !canUseLlmVendorWithoutApiKey(provider, getLlmVendorSettings(llm.vendors, provider));
  const [hasKey, setHasKey] = useState<boolean>();
  useEffect(() => {
    if (!needsKey) return undefined;
    let wanted = true;
    api.hasApiKey().then(
      (answer) => wanted && typeof answer === 'boolean' && setHasKey(answer),
      () => {}, // then the first message will tell
    );
    return () => void (wanted = false);
  }, [api, needsKey, llm]); // a key that was saved comes with new settings
  return useMemo(() => {
    if (plan) return { kind: 'subscription', provider: plan };
    if (!needsKey || hasKey) return API;
    return hasKey === false ? NOBODY : undefined;
  }, [plan, needsKey, hasKey]);
}
