// Channels of settings, keys of model vendors and subscription runtimes.
import type { Appearance } from '../../shared/appearance.ts';
import type { AppSettings, AppSettingsPatch } from '../../shared/app-settings.ts';
import type { SETTINGS } from '../../shared/ipc-channels.ts';
import type { CustomProviderWire } from '../../shared/models/llm-settings.ts';
import type { ModelListEntry } from '../../shared/models/model-list.ts';
import type { ModelDiscoveryPolicy } from '../../shared/models/provider-preset.ts';
import type { SubscriptionRuntimeId } from '../../shared/subscription-runtimes.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';

export const INITIAL_GLASS_STATES = ['on', 'reduced', 'unsupported'] as const;
export type GlassState = (typeof INITIAL_GLASS_STATES)[number];

/** What a window shows before its page has read the settings. */
export interface InitialWindowAppearance {
  appearance: Appearance;
  glass: GlassState;
}
export type InitialAppearanceResponse = ({ ok: true } & InitialWindowAppearance) | IpcFailure;

/** Stands before the id of an installed provider preset where a vendor is named: the preset has a key of its own. */
export const PRESET_VENDOR_PREFIX = 'marketplace:';

/** Everything but the vendor may be left out: the saved address is asked then. */
export interface ModelListQuery {
  vendor: string;
  baseUrl?: string;
  wire?: CustomProviderWire;
  credentialScope?: string;
  modelDiscoveryPolicy?: ModelDiscoveryPolicy;
}

export interface ModelListAnswer {
  vendor: string;
  endpoint: string;
  models: string[];
  modelEntries?: ModelListEntry[];
  complete?: true;
  fetchedAt: string;
}

export type SubscriptionLoginMethod = 'browser' | 'device-code';

/** Where a program stands that answers chat on the user's own plan. */
export interface SubscriptionRuntimeStatus {
  provider: SubscriptionRuntimeId;
  runtime: string;
  connection: string;
  planType?: string | null;
  pendingLogin?: SubscriptionLoginMethod | null;
  pendingDeviceCode?: string | null;
  canOpenVerificationUrl?: boolean;
  notice?: unknown;
  version?: string | null;
  capabilities: { chat: boolean; images?: boolean; [capability: string]: unknown };
}

export interface SubscriptionModel {
  id: string;
  displayName: string;
  isDefault: boolean;
}

type WithStatus = { status: SubscriptionRuntimeStatus };
type SubscriptionAnswer = IpcResult<WithStatus, WithStatus & { canceled: true }>;
type SubscriptionRequest = { args: [provider: SubscriptionRuntimeId]; answer: SubscriptionAnswer };

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.settings.initialAppearance]: { args: []; answer: InitialAppearanceResponse };
    [CHANNELS.settings.get]: { args: []; answer: AppSettings };
    /** The whole saved settings, or why nothing was saved. */
    [CHANNELS.settings.update]: { args: [patch: AppSettingsPatch]; answer: AppSettings | IpcFailure };
    /** Paths of settings that a variable of the environment decides. */
    [CHANNELS.settings.envForcedSettings]: { args: []; answer: readonly string[] };
    [CHANNELS.settings.setApiKey]: { args: [vendor: string, key: string]; answer: IpcResult };
    /** Without a vendor it is the one that answers chat. */
    [CHANNELS.settings.hasApiKey]: { args: [vendor?: string]; answer: boolean | IpcFailure };
    [CHANNELS.settings.deleteApiKey]: { args: [vendor: string]; answer: IpcResult };
    [CHANNELS.settings.listLlmModels]: {
      args: [query: ModelListQuery];
      answer: IpcResult<ModelListAnswer, { endpoint: string; status: number }>;
    };
    [CHANNELS.settings.setWebApiKey]: { args: [engine: string, key: string]; answer: IpcResult };
    [CHANNELS.settings.hasWebApiKey]: { args: [engine: string]; answer: boolean | IpcFailure };
    [CHANNELS.settings.deleteWebApiKey]: { args: [engine: string]; answer: IpcResult };

    [CHANNELS.settings.subscriptionRuntimeStatus]: {
      args: [provider: SubscriptionRuntimeId, options?: unknown];
      answer: SubscriptionAnswer;
    };
    [CHANNELS.settings.subscriptionChooseRuntime]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionForgetRuntime]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionVerifyRuntime]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionStartLogin]: {
      args: [provider: SubscriptionRuntimeId, method: SubscriptionLoginMethod];
      answer: SubscriptionAnswer;
    };
    [CHANNELS.settings.subscriptionOpenLoginBrowser]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionCancelLogin]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionAcknowledgeNotice]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionLogout]: SubscriptionRequest;
    [CHANNELS.settings.subscriptionListModels]: {
      args: [provider: SubscriptionRuntimeId];
      answer: IpcResult<WithStatus & { models: SubscriptionModel[] }, WithStatus>;
    };
    [CHANNELS.settings.subscriptionUseForChat]: {
      args: [provider: SubscriptionRuntimeId, model?: string];
      answer: SubscriptionAnswer;
    };
    [CHANNELS.settings.subscriptionUseApiForChat]: { args: []; answer: IpcResult };
  }
  interface EventMap {
    [SETTINGS.updated]: AppSettings;
    /** It carries no status: whoever shows one asks for it again. */
    [CHANNELS.settings.subscriptionRuntimeStatusUpdated]: { provider: SubscriptionRuntimeId; revision: number };
  }
}
