/*
 * Gives a page its calls for model settings, API keys, subscription runtimes and usage figures,
 * each passed to the host over a named channel. Most calls hand their arguments and the host's
 * answer straight through. Code of its own stands where an answer or event must be checked before
 * the page sees it, and where an argument left out must not be sent. The object keeps no state:
 * everything goes through the invoke and subscribe it is built with.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { ArgsOf } from '../contract/channel-map.ts';
import type { ModelListQuery, SubscriptionLoginMethod } from '../contract/types/settings.ts';
import { parseEnvForcedSettingsPaths } from '../shared/env-backed-settings.ts';
import {
  isSubscriptionRuntimeStatusUpdatedEvent,
  type SubscriptionRuntimeId,
  type SubscriptionRuntimeStatusUpdatedEvent,
} from '../shared/subscription-runtimes.ts';
import type { Channels } from './channels.ts';

const { settings, telemetry, usage } = CHANNELS;

/** How the application reaches models and search engines, and what that costs. */
export const modelAccessSurface = ({ invoke, subscribe }: Channels) => ({
  // When the parser gives back null or undefined, the page gets an empty list, so the promise
  // never resolves to null.
  envForcedSettings: async (): Promise<readonly string[]> =>
    parseEnvForcedSettingsPaths(await invoke(settings.envForcedSettings)) ?? [],
  telemetryAllowedHosts: async (): Promise<string[]> => {
    const hosts = await invoke(telemetry.allowedHosts);
    // An answer that is no array counts as no hosts, and entries that are not strings are dropped
    // one by one: ['a.example', 7] becomes ['a.example'].
    return Array.isArray(hosts) ? hosts.filter((host) => typeof host === 'string') : [];
  },

  // A page can store a key, ask whether there is one and delete it, but no call here asks for the
  // key itself.
  setApiKey: (vendor: string, key: string) => invoke(settings.setApiKey, vendor, key),
  // Without a vendor the host still gets one argument, undefined, unlike the calls below that
  // shorten their argument list.
  hasApiKey: (vendor?: string) => invoke(settings.hasApiKey, vendor),
  deleteApiKey: (vendor: string) => invoke(settings.deleteApiKey, vendor),
  setWebApiKey: (engine: string, key: string) => invoke(settings.setWebApiKey, engine, key),
  hasWebApiKey: (engine: string) => invoke(settings.hasWebApiKey, engine),
  deleteWebApiKey: (engine: string) => invoke(settings.deleteWebApiKey, engine),
  listLlmModels: (query: ModelListQuery) => invoke(settings.listLlmModels, query),

  onSubscriptionRuntimeStatusUpdated: (handler: (event: SubscriptionRuntimeStatusUpdatedEvent) => void) =>
    subscribe(settings.subscriptionRuntimeStatusUpdated, (event: unknown) => {
      // An event that fails the check is dropped silently and the handler is not called. One that
      // passes is handed on as it came.
      if (isSubscriptionRuntimeStatusUpdatedEvent(event)) handler(event);
    }),
  // The rest tuple allows one option at most. Left out or undefined, it adds no argument: 'codex'
  // alone sends ['codex'], while 'codex' with { refresh: true } sends both.
  subscriptionRuntimeStatus: (provider: SubscriptionRuntimeId, ...options: [options?: unknown]) =>
    invoke(settings.subscriptionRuntimeStatus, provider, ...(options[0] === undefined ? [] : options)),
  subscriptionChooseRuntime: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionChooseRuntime, provider),
  subscriptionForgetRuntime: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionForgetRuntime, provider),
  subscriptionVerifyRuntime: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionVerifyRuntime, provider),
  subscriptionStartLogin: (provider: SubscriptionRuntimeId, method: SubscriptionLoginMethod) =>
    invoke(settings.subscriptionStartLogin, provider, method),
  subscriptionOpenLoginBrowser: (provider: SubscriptionRuntimeId) =>
    invoke(settings.subscriptionOpenLoginBrowser, provider),
  subscriptionCancelLogin: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionCancelLogin, provider),
  subscriptionAcknowledgeNotice: (provider: SubscriptionRuntimeId) =>
    invoke(settings.subscriptionAcknowledgeNotice, provider),
  subscriptionLogout: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionLogout, provider),
  subscriptionListModels: (provider: SubscriptionRuntimeId) => invoke(settings.subscriptionListModels, provider),
  // The model is sent only when it is given, so the host receives one argument or two and never an
  // undefined second one.
  subscriptionUseForChat: (provider: SubscriptionRuntimeId, model?: string) =>
    invoke(settings.subscriptionUseForChat, provider, ...(model === undefined ? [] : [model])),
  subscriptionUseApiForChat: () => invoke(settings.subscriptionUseApiForChat),

  // The type of the day is taken from the channel's own arguments, so a change in the contract
  // shows up here when types are checked.
  getUsageDailySummary: (day: ArgsOf<typeof usage.dailySummary>[0]) => invoke(usage.dailySummary, day),
  getPricingOverrides: () => invoke(usage.pricingOverrides),
});
