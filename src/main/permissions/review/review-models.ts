/*
 * Finds the model that reviews calls and describes the chat model that is active. reviewModelOf
 * picks between the user's choice and the provider of the chat, using the dependencies that
 * modelDeps gathers, and gives undefined when no model can be used. The settings are read on each
 * call and nothing is cached here, so a caller sees changes by calling again.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import { createModelPickerOptions, type ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import {
  activeLlmRouteModel,
  activeProviderPresetId,
  getLlmVendorSettings,
} from '../../../shared/models/vendor-settings.ts';
import type { BootstrapContext } from '../../composition/service-map.ts';
import { createLogger } from '../../logging/logger.ts';
import { type LoopProviderDeps, resolveLoopProvider } from '../../models/provider-loop.ts';
import { resolveSystemSubagentModel } from '../../models/routes/system-subagent-model.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import type { ActiveLlm, ReviewModel } from './wire-reviewer.ts';

// Which models review calls: those that the user picked, or the one that answers the chat.
const log = createLogger('reviewer');

/**
 * The picker needs the llm section together with the installed presets, which are stored in the
 * marketplace section.
 */
export function modelPickerOf(settingsService: Pick<SettingsService, 'get'>): ModelPickerOptions {
  const { installedProviderPresets } = settingsService.get('marketplace');
  return createModelPickerOptions({ ...settingsService.get('llm'), installedProviderPresets });
}

/** Subscriptions come after the reviewer, so their way to a model is looked for each time. */
export function modelDeps(context: BootstrapContext, settingsService: SettingsService): LoopProviderDeps {
  const { llmFetch, networkFetch } = context.host;
  // The cast is needed because the factory is read as an optional field, which may still be absent
  // when this runs.
  const { subscriptionProviderFactory } = context as Pick<LoopProviderDeps, 'subscriptionProviderFactory'>;
  return {
    // The compiler cannot match one generic reader with one signature for each section.
    settingsService: settingsService as unknown as LoopProviderDeps['settingsService'],
    llmFetch,
    networkFetch,
    ...(subscriptionProviderFactory && { subscriptionProviderFactory }),
  };
}

export async function reviewModelOf(
  deps: LoopProviderDeps,
  picked: SystemSubagentModelRef | null,
  isRejected: boolean,
): Promise<ReviewModel | undefined> {
  // A rejected choice doesn't fall back to the chat model: it yields undefined, the same as a
  // model that cannot be resolved.
  if (isRejected) return undefined;
  if (picked) return pickedModel(deps, picked);
  const provider = await resolveLoopProvider(deps);
  if (!provider) return undefined;
  const { subscriptionRuntime } = provider;
  // A subscription names its own model, or 'default' when it has none. The model in the llm
  // settings is used only without a subscription.
  const model = subscriptionRuntime
    ? (subscriptionRuntime.model ?? 'default')
    : activeLlmRouteModel(deps.settingsService.get('llm'));
  return { provider, model };
}

export async function pickedModel(
  deps: LoopProviderDeps,
  model: SystemSubagentModelRef,
): Promise<ReviewModel | undefined> {
  // A model that cannot be resolved is logged and becomes undefined, so one bad choice doesn't
  // make the whole build of the reviewer fail.
  try {
    return await resolveSystemSubagentModel(deps, model);
  } catch (error) {
    log.warn('%s', errorMessageOf(error));
    return undefined;
  }
}

export function activeLlm(settingsService: SettingsService): ActiveLlm {
  const llm = settingsService.get('llm');
  const runtime = llm.activeChatRuntime;
  // A subscription is told apart by the prefix: the provider x without a model gives { provider:
  // 'subscription:x', model: 'default' }. The vendor settings below play no part in it.
  if (runtime?.kind === 'subscription') {
    return { provider: `subscription:${runtime.provider}`, model: runtime.model ?? 'default' };
  }
  const { baseUrl, vertexProject, vertexLocation } = getLlmVendorSettings(llm.vendors, llm.provider);
  // Optional values are spread in only when they are defined, so an unset one leaves no key
  // behind.
  const presetId = activeProviderPresetId(llm);
  return {
    provider: llm.provider,
    model: activeLlmRouteModel(llm),
    ...(presetId !== undefined && { marketplaceProviderPresetId: presetId }),
    ...(baseUrl !== undefined && { baseUrl }),
    ...(vertexProject !== undefined && { vertexProject }),
    ...(vertexLocation !== undefined && { vertexLocation }),
  };
}
