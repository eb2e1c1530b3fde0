/*
 * Reads the permission settings, settles on a runtime mode and derives from it the classifier, the
 * scope reviewer, the sentence selector and the cache scope. The classifier and the cache go to
 * the permission manager through setReviewer and also to the caller in the returned WiredReviewer,
 * so both work on the same objects. Only the mode 'llm' leads to a provider adapter; the other
 * modes get the disabled classifier and the unavailable helpers. classifierOf is exported so that
 * a classifier for another model can be built in the same way.
 */
import type { LlmProvider } from '../../models/provider.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ReviewedCallInput, ReviewerCompletionProvider } from '../../shell-analysis/risk/contracts.ts';
import { createRiskClassifier, DisabledRiskClassifier } from '../../shell-analysis/risk/create-risk-classifier.ts';
import type { ReviewerClassifier } from '../installed-reviewer.ts';
import type { PermissionManager } from '../permission-manager.ts';
import { type PermissionSettings, readPermissionSettings } from '../settings/permission-settings.ts';
import type { ReviewerSettings } from '../settings/reviewer-settings.ts';
import { VerdictCache, type VerdictScope } from '../verdict-cache.ts';
import {
  type ApprovalSentenceSelector,
  LlmApprovalSentenceSelector,
  unavailableSentenceSelector,
} from './approval-sentence-selector.ts';
import { LlmReviewerProviderAdapter } from './reviewer-provider.ts';
import {
  LlmRationaleScopeReviewer,
  type RationaleScopeReviewer,
  unavailableScopeReviewer,
} from './rationale-scope-reviewer.ts';
import { INVALID_REVIEWER } from './review-dispatch.ts';

// Builds the reviewer that the settings ask for. What can't be built is replaced by one that lets nothing pass, and the
// user decides until there is a model again.
const log = createLogger('reviewer');

export interface ReviewModel {
  readonly provider: LlmProvider;
  readonly model: string;
}

/** By which a verdict is known to have come from this very model. */
export type ActiveLlm = Pick<
  VerdictScope,
  'provider' | 'model' | 'marketplaceProviderPresetId' | 'vertexProject' | 'vertexLocation'
> & { readonly baseUrl?: string };

export interface ReviewerWiringNeeds {
  readonly readSettings?: () => PermissionSettings;
  /**
   * Describes the model in the cache scope, the label and the log, while the calls go to
   * reviewModel. The caller must see to it that both mean the same model.
   */
  readonly activeLlm: ActiveLlm;
  /** Nothing where the settings lead to no model. */
  readonly reviewModel: ReviewModel | undefined;
  /** The model that the user picked for reviews, if they did. */
  readonly selectedModel?: { readonly label: string };
  readonly verdictCachePath?: string;
  readonly permissionManager: Pick<PermissionManager, 'setReviewer' | 'getRecentlyDenied'>;
}

/**
 * Only 'llm' reviews with a model. 'disabled' is the user's own choice and carries no reason; each
 * of the other three comes with an unavailableReason.
 */
export type ReviewerRuntimeMode =
  | 'llm'
  | 'disabled'
  | 'llm-settings-invalid'
  | 'llm-model-unavailable'
  | 'llm-degraded-to-rule';

export interface WiredReviewer {
  readonly classifier: ReviewerClassifier<ReviewedCallInput>;
  readonly rationaleScopeReviewer: RationaleScopeReviewer;
  readonly approvalSentenceSelector: ApprovalSentenceSelector;
  readonly cache: VerdictCache;
  readonly cacheScope: VerdictScope;
  readonly settings: ReviewerSettings;
  readonly runtimeMode: ReviewerRuntimeMode;
  readonly unavailableReason?: string;
}

export function wireReviewer(needs: ReviewerWiringNeeds): WiredReviewer {
  const { activeLlm, verdictCachePath, permissionManager, readSettings = readPermissionSettings } = needs;
  const { permissions, fault } = readSettings();
  const settings = permissions.reviewer;
  // Other kinds of fault are passed over here, and the mode is then taken from the settings as
  // they were read.
  const isInvalid = fault?.kind === 'reviewer-mode-invalid' || fault?.kind === 'file-unreadable';
  // Invalid settings win over a model that is at hand: modeOf isn't even asked.
  const { runtimeMode, unavailableReason } = isInvalid
    ? { runtimeMode: 'llm-settings-invalid' as const, unavailableReason: INVALID_REVIEWER }
    : modeOf(settings, needs);
  // A model can be present while the mode is 'disabled' or invalid, so it is dropped here. From
  // this line on, having a provider means the same as being in mode 'llm'.
  const reviewModel = runtimeMode === 'llm' ? needs.reviewModel : undefined;
  const provider = reviewModel && new LlmReviewerProviderAdapter(reviewModel.provider);
  const classifier = provider ? classifierOf(provider, reviewModel.model, settings) : new DisabledRiskClassifier();
  // Split off because the scope calls it providerBaseUrl. The key is left out when there is no
  // value, as scopeOf in wire-judge.ts does.
  const { baseUrl, ...active } = activeLlm;
  const cacheScope: VerdictScope = {
    ...active,
    mode: runtimeMode,
    fallbackOnError: settings.fallbackOnError,
    ...(baseUrl !== undefined && { providerBaseUrl: baseUrl }),
  };
  // Each wiring makes a new cache object. Judges that are built from the returned reviewer use
  // this same one.
  const cache = new VerdictCache(verdictCachePath);
  // Fetched before setReviewer and handed back with the new reviewer, so that a later wiring
  // passes on what the manager already held.
  const recentlyDenied = permissionManager.getRecentlyDenied();
  permissionManager.setReviewer({
    classifier,
    cache,
    cacheScope,
    degradedToRule: runtimeMode === 'llm-degraded-to-rule',
    ...(recentlyDenied && { recentlyDenied }),
    ...(runtimeMode === 'llm' && { model: `${activeLlm.provider}/${activeLlm.model}` }),
    ...(unavailableReason !== undefined && { unavailableReason }),
  });
  tell(runtimeMode, settings, activeLlm);
  return {
    classifier,
    rationaleScopeReviewer: provider
      ? new LlmRationaleScopeReviewer(provider, reviewModel.model)
      : unavailableScopeReviewer,
    approvalSentenceSelector: provider
      ? new LlmApprovalSentenceSelector(provider, reviewModel.model)
      : unavailableSentenceSelector,
    cache,
    cacheScope,
    settings,
    runtimeMode,
    ...(unavailableReason !== undefined && { unavailableReason }),
  };
}

/**
 * The first match wins, so the user's switch holds even when a model is there. Without a model,
 * the one the user picked is named: the label 'm1' gives "Selected permission reviewer model m1 is
 * unavailable". If none was picked either, the reason speaks of the missing provider.
 */
function modeOf(
  { mode }: ReviewerSettings,
  { reviewModel, selectedModel }: ReviewerWiringNeeds,
): { runtimeMode: ReviewerRuntimeMode; unavailableReason?: string } {
  if (mode === 'disabled') return { runtimeMode: 'disabled' };
  if (reviewModel) return { runtimeMode: 'llm' };
  if (selectedModel) {
    const unavailableReason = `Selected permission reviewer model ${selectedModel.label} is unavailable`;
    return { runtimeMode: 'llm-model-unavailable', unavailableReason };
  }
  const unavailableReason = 'Permission reviewer provider is not configured; automatic review is unavailable.';
  return { runtimeMode: 'llm-degraded-to-rule', unavailableReason };
}

/**
 * The mode is fixed to 'llm', so callers must have ruled out the other modes before they come
 * here.
 */
export const classifierOf = (
  provider: ReviewerCompletionProvider,
  model: string,
  { fallbackOnError }: Pick<ReviewerSettings, 'fallbackOnError'>,
): ReviewerClassifier<ReviewedCallInput> => createRiskClassifier({ mode: 'llm', provider, model, fallbackOnError });

/**
 * A model at work and a review that is switched off are plain information; a review that was
 * wanted but can't be had is a warning. There is no default case, so a new mode needs its own case
 * to be logged.
 */
function tell(mode: ReviewerRuntimeMode, { fallbackOnError }: ReviewerSettings, { provider, model }: ActiveLlm): void {
  switch (mode) {
    case 'llm':
      log.info('boot: reviewer wired (mode=llm provider=%s model=%s fallback=%s)', provider, model, fallbackOnError);
      break;
    case 'disabled':
      log.info('boot: reviewer wired (mode=%s)', mode);
      break;
    case 'llm-settings-invalid':
      log.warn('boot: permission reviewer settings are invalid; automatic review is unavailable');
      break;
    case 'llm-model-unavailable':
      log.warn('boot: selected permission reviewer model is unavailable');
      break;
    case 'llm-degraded-to-rule':
      log.warn(
        'boot: reviewer mode=llm requested but provider could not be wired; automatic review is unavailable. ' +
          'It comes back as soon as a model provider is configured.',
      );
      break;
  }
}
