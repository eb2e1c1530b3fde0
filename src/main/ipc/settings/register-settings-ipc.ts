/*
 * Connects the settings channels to what answers them. Reading, updating and the forced paths are
 * registered here; keys, model lists and subscriptions have functions of their own. One
 * SettingsEffects object is made and shared by updates, keys and subscriptions, and is put into
 * the links for other domains.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { envForcedSettingsPaths } from '../../../shared/env-backed-settings.ts';
import type { DomainLinks } from '../register-ipc.ts';
import { registerKeyRequests } from './register-key-requests.ts';
import { registerModelListRequest } from './register-model-list-request.ts';
import {
  registerSubscriptionRequests,
  type SubscriptionNeeds,
  subscriptionRecorder,
} from './register-subscription-requests.ts';
import { type EffectsNeeds, SettingsEffects } from './settings-effects.ts';
import { updateSettings, type UpdateNeeds } from './update-settings.ts';

/**
 * Adds the field to the shared type from here. It is optional because it is empty until
 * registerSettingsIpc has run.
 */
declare module '../register-ipc.ts' {
  interface DomainLinks {
    /** For domains that save models, presets or settings of the reviewer by themselves. */
    settingsEffects?: SettingsEffects;
  }
}

/**
 * The effects and the subscriptions each describe desktop in their own way, so it is taken out and
 * put back as one value that must suit both.
 */
export type SettingsNeeds = Omit<EffectsNeeds & SubscriptionNeeds & UpdateNeeds, 'desktop'> & {
  readonly desktop?: EffectsNeeds['desktop'] & SubscriptionNeeds['desktop'];
};

export function registerSettingsIpc(context: SettingsNeeds, links: DomainLinks): void {
  const { handle, settingsService } = context;
  const effects = new SettingsEffects(context);
  const recordSubscriptionOperation = subscriptionRecorder(context.auditLogger);
  links.settingsEffects = effects;

  const updateLinks = {
    effects,
    // The link is read at the time of the call, so the other domain may register later, or not at
    // all.
    marketplaceSettingsChanged: () => links.gitMarketplace?.settingsChanged(),
    recordRefusedRuntimeChange: () =>
      recordSubscriptionOperation('direct-settings-update', 'invalid', 'rejected', 'subscription-operation-failed'),
  };
  handle(CHANNELS.settings.get, {}, () => settingsService.getAll());
  handle(CHANNELS.settings.update, {}, (sender, change) => updateSettings(context, updateLinks, sender, change));
  handle(CHANNELS.settings.envForcedSettings, {}, () => envForcedSettingsPaths());
  registerKeyRequests(context, effects);
  registerModelListRequest(context);
  registerSubscriptionRequests(context, effects, recordSubscriptionOperation);
}
