/*
 * Turns what is known of a connection into the state and the line of text that its row shows. Both
 * functions take the same view: a plan status where the row goes through a plan, and the state of
 * the model list where it goes through the API. They are pure, and Translate is passed in, so they
 * work outside React.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import type { ConnectionState } from '../blocks/connection-row.tsx';
import type { LlmConnection } from './connections.ts';
import type { ModelListSyncState } from './model-list-sync.ts';
import type { SubscriptionProvider } from './subscription-status.ts';

export type SignInMethod = 'subscription' | 'plan';

/** What a row shows of its connection beyond the connection itself. */
export interface ConnectionView {
  connection: LlmConnection;
  /** Of the plan, where the row goes through one. */
  route: SubscriptionProvider | undefined;
  list: ModelListSyncState | undefined;
  /**
   * Models the row can offer now, including those left from an earlier sync.
   */
  modelCount: number;
}

export function connectionStateOf({
  connection,
  route,
  list,
  modelCount,
}: ConnectionView): ConnectionState | undefined {
  // Undefined on an API route, so the checks on the status below do not match there.
  const status = route?.status;
  // The runtime comes before the connection: without a working runtime the sign-in state says
  // little.
  if (status?.runtime === 'not-configured') return 'needs-setup';
  if (status?.runtime === 'unavailable') return 'attention';
  // While a plan is still being checked no state is claimed, which keeps the row from briefly
  // asking for a setup. API rows have no route and pass on.
  if (route && (!status || status.runtime === 'checking' || status.connection === 'unknown')) return undefined;
  if (status?.runtime === 'unverified') return 'needs-setup';
  if (status?.connection === 'pending') return 'pending';
  if (status?.connection === 'connected' || connection.apiConfigured) {
    // A failed sync matters when nothing can be picked. With 12 models still at hand the row stays
    // connected, with none it asks for attention.
    return list?.status === 'error' && modelCount === 0 ? 'attention' : 'connected';
  }
  return 'needs-setup';
}

export function connectionSublineOf({ connection, route, list, modelCount }: ConnectionView, t: Translate): string {
  // Entries may be false or undefined and are filtered out before joining, so no separator is left
  // over.
  const parts = [route && planStatusText(route, t)];
  if (list && connection.modelListKey) {
    // If the list names no endpoint, the second line of its key is taken as the address.
    parts.push(list.endpoint ?? connection.modelListKey.split('\n')[1], listStatusText(list, t));
  } else if (modelCount > 0) {
    // Reached without a list, as on a plan route, where the count is all there is to tell.
    parts.push(t('llmTab.connectionModelCount', { count: modelCount }));
  }
  return parts.filter(Boolean).join(' · ');
}

function planStatusText({ descriptor, status }: SubscriptionProvider, t: Translate): string | undefined {
  if (status?.runtime === 'unavailable') return t('subscriptionProvidersSection.statusRuntimeUnavailable');
  if (status?.runtime === 'not-configured') {
    return descriptor.executable === 'discovered'
      ? t('subscriptionProvidersSection.statusCliNotFound')
      : t('subscriptionProvidersSection.statusRuntimeNotConfigured');
  }
  if (status?.runtime === 'unverified') return t('subscriptionProvidersSection.statusRuntimeUnverified');
  // Of the connection states just the pending one gets words, and they depend on the login method.
  if (status?.connection !== 'pending') return undefined;
  return status.pendingLoginMethod === 'device-code'
    ? t('subscriptionProvidersSection.statusDeviceCodePending')
    : t('subscriptionProvidersSection.statusBrowserPending');
}

/**
 * Options default to an empty list, so a list without any counts as 0. After an error, leftover
 * options change the text to say that the cached models are in use.
 */
function listStatusText({ status, options = [] }: ModelListSyncState, t: Translate): string {
  switch (status) {
    case 'needs-credential':
      return t('llmTab.modelSyncNeedsApiKey');
    case 'loading':
      return t('llmTab.modelSyncing');
    case 'error':
      return options.length > 0 ? t('llmTab.modelSyncFailedUsingCache') : t('llmTab.modelSyncFailed');
    case 'ready':
      return t('llmTab.modelSynced', { count: options.length });
  }
}
