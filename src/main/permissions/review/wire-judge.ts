/*
 * Turns the stages of the judge settings into judges and hands the finished configuration to the
 * permission manager. wireJudge sends each stage through createJudgeStage, which builds a judge on
 * a model or one on an external endpoint. The reviewer has to be wired first, since built-in
 * stages take its cache and, when they name no model, its classifier and scope too. A built-in
 * stage whose model can't be used stays in the chain with a null judge.
 */
import type { SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import type { JudgeSettings, JudgeStage } from '../../../shared/permission-judge-settings.ts';
import type { HostFetch } from '../../composition/host-services.ts';
import type { PermissionManager } from '../permission-manager.ts';
import { rootSessionOf } from '../session-families.ts';
import type { VerdictScope } from '../verdict-cache.ts';
import { BuiltinLlmJudge } from './builtin-llm-judge.ts';
import { ExternalJudge } from './external-judge.ts';
import type { JudgeAudit, JudgeChainStage, JudgeConfiguration } from './judge.ts';
import { LlmReviewerProviderAdapter } from './reviewer-provider.ts';
import { classifierOf, type ReviewModel, type WiredReviewer } from './wire-reviewer.ts';

export interface JudgeWiringNeeds {
  readonly reviewer: WiredReviewer;
  readonly settings: JudgeSettings;
  /**
   * This flag and the next count as false when left out and are only passed on into the
   * configuration.
   */
  readonly chainRejected?: boolean;
  readonly settingsUnreadable?: boolean;
  /** Nothing for a model that can't be called now. */
  readonly providerForModel: (model: SystemSubagentModelRef) => Promise<ReviewModel | undefined>;
  readonly networkFetch?: HostFetch;
  readonly audit: JudgeAudit;
  readonly permissionManager: Pick<PermissionManager, 'getJudgeBreaker' | 'setJudge'>;
}

/** Builds the judges that the settings name, in their order. */
export async function wireJudge(needs: JudgeWiringNeeds): Promise<JudgeConfiguration> {
  const { settings, chainRejected = false, settingsUnreadable = false, audit, permissionManager } = needs;
  // The result keeps the order of the settings, whichever stage is ready first. If one stage
  // throws, the wiring rejects before setJudge is reached.
  const chain = await Promise.all(settings.chain.map((stage) => createJudgeStage(stage, needs)));
  const breaker = permissionManager.getJudgeBreaker(settings.breaker);
  const configuration = { settings, chain, chainRejected, settingsUnreadable, breaker, audit };
  permissionManager.setJudge(configuration, rootSessionOf);
  return configuration;
}

export async function createJudgeStage(
  settings: JudgeStage,
  needs: Pick<JudgeWiringNeeds, 'reviewer' | 'providerForModel' | 'networkFetch'>,
): Promise<JudgeChainStage> {
  const { provider, id, external } = settings;
  switch (provider) {
    case 'builtin-llm':
      return { settings, judge: await builtinJudge(settings, needs) };
    case 'external':
      if (external) return { settings, judge: new ExternalJudge(external, needs.networkFetch, id) };
      throw new Error(`permissions.judge stage '${id}' reached construction without a validated endpoint`);
    default:
      throw new Error(`unknown judge provider: ${String(provider)}`);
  }
}

async function builtinJudge(
  { model }: JudgeStage,
  { reviewer, providerForModel }: Pick<JudgeWiringNeeds, 'reviewer' | 'providerForModel'>,
): Promise<BuiltinLlmJudge | null> {
  const { classifier, cache, cacheScope, unavailableReason, settings, runtimeMode } = reviewer;
  if (!model) return new BuiltinLlmJudge({ classifier, unavailableReason, cache, cacheScope });
  // The user's switch holds for every model that would review.
  if (runtimeMode === 'disabled' || runtimeMode === 'llm-settings-invalid') return null;
  // A missing model gives null and no error, so the other stages are still built.
  const found = await providerForModel(model);
  if (!found) return null;
  // The cache is shared with the reviewer, so the scope has to name this stage's model. The mode
  // is set to 'llm' and not copied, because the reviewer itself may be without a model while this
  // stage has one.
  const own: VerdictScope = { ...scopeOf(model), mode: 'llm', fallbackOnError: settings.fallbackOnError };
  const provider = new LlmReviewerProviderAdapter(found.provider);
  return new BuiltinLlmJudge({ classifier: classifierOf(provider, found.model, settings), cache, cacheScope: own });
}

/**
 * Parts of the route that are undefined are left out as keys. A reference with vendor 'v', model
 * 'm' and no route gives just provider 'v' and model 'm'.
 */
export function scopeOf({ vendor, model, route }: SystemSubagentModelRef): VerdictScope {
  const { baseUrl, marketplaceProviderPresetId, vertexProject, vertexLocation } = route ?? {};
  return {
    provider: vendor,
    model,
    ...(baseUrl !== undefined && { providerBaseUrl: baseUrl }),
    ...(marketplaceProviderPresetId !== undefined && { marketplaceProviderPresetId }),
    ...(vertexProject !== undefined && { vertexProject }),
    ...(vertexLocation !== undefined && { vertexLocation }),
  };
}
