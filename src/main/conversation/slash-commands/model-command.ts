/*
 * Shows, changes or resets the model of the current session. A new name is first checked, by the
 * subscription's own check or against the route, and the outcome selects both the answer and
 * whether the override is set.
 */
import { t } from '../../../i18n/runtime.ts';
import { activeLlmRouteModel } from '../../../shared/models/vendor-settings.ts';
import { subscriptionAcceptsModelOverride } from '../../../shared/subscription-runtimes.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { checkRouteModel, type ModelCheck } from './check-model.ts';
import type { SlashCommand } from './slash-command.ts';

const RESET_WORD = 'default';

/**
 * The record type demands an answer for each outcome, so a new kind of ModelCheck will not compile
 * without one.
 */
const ANSWERS: Record<ModelCheck, string> = {
  verified: 'be_conversationLoop.cmdModelSet',
  deployment: 'be_conversationLoop.cmdModelSetUnverifiedDeployment',
  unknown: 'be_conversationLoop.cmdModelUnknown',
  retired: 'be_conversationLoop.cmdModelRetired',
  unverifiable: 'be_conversationLoop.cmdModelUnverifiable',
};

/** Shows the model of the conversation, or gives it another one for as long as its session lasts. */
export async function modelCommand({ loop, args }: SlashCommand): Promise<string> {
  const model = args.trim();
  if (model === '') return t('be_conversationLoop.cmdModelCurrent', { model: currentModel(loop) });

  const runtime = subscriptionOf(loop);
  if (runtime && !subscriptionAcceptsModelOverride(runtime)) return t('be_conversationLoop.cmdModelUnsupported');
  // Handled before the wait for the provider, so a reset is possible even when the provider could
  // not be built.
  if (model === RESET_WORD) {
    await loop.setSessionModelOverride(undefined);
    return t('be_conversationLoop.cmdModelReset', { model: currentModel(loop) });
  }
  if (/\s/.test(model)) return t('be_conversationLoop.cmdModelInvalid');

  await loop.whenProviderReady();
  if (loop.providerBuildError !== undefined) {
    return `${t('be_conversationLoop.llmProviderNotConfigured')} (${loop.providerBuildError})`;
  }
  // With a subscription but no service to check it, the model counts as unverifiable and is not
  // set.
  const check = runtime
    ? ((await loop.deps.checkSubscriptionModel?.(runtime, model)) ?? 'unverifiable')
    : await checkRouteModel(loop, model);
  // The other three outcomes leave the current model in place.
  if (check === 'verified' || check === 'deployment') await loop.setSessionModelOverride(model);
  return t(ANSWERS[check], { model });
}

function subscriptionOf({ settingsService }: ConversationLoop) {
  const runtime = settingsService.get('llm').activeChatRuntime;
  return runtime?.kind === 'subscription' ? runtime : undefined;
}

function currentModel(loop: ConversationLoop): string {
  const runtime = subscriptionOf(loop);
  // The running provider's model goes before the one in the settings; with neither, the reset word
  // is shown.
  if (runtime) return loop.provider?.subscriptionRuntime?.model ?? runtime.model ?? RESET_WORD;
  return activeLlmRouteModel(loop.settingsService.get('llm'), loop.modelOverride) || '-';
}
