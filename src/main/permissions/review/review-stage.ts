/*
 * Builds the reviewer and the judges at startup, and again on demand, and hands the rest of the
 * host a fixed set of services. Each build runs inside reconfigure of the permission manager, so
 * dispatch gives failed reviews until it is done. A build reads the stored settings, wires the
 * reviewer, then the judges, and only then replaces the selector and the scope reviewer that the
 * services read.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { SystemSubagentModelRef } from '../../../shared/models/llm-settings.ts';
import { type BootstrapContext, need } from '../../composition/service-map.ts';
import { LatestRun } from '../../ipc/settings/latest-run.ts';
import type { ReviewerModels } from '../../ipc/settings/reviewer-route.ts';
import { createLogger } from '../../logging/logger.ts';
import type { PermissionManager } from '../permission-manager.ts';
import { readJudgeSettings } from '../settings/judge-settings.ts';
import { readPermissionSettings } from '../settings/permission-settings.ts';
import type { ReviewerSettings } from '../settings/reviewer-settings.ts';
import { type ApprovalSentenceSelector, unavailableSentenceSelector } from './approval-sentence-selector.ts';
import { type RationaleScopeReviewer, unavailableScopeReviewer } from './rationale-scope-reviewer.ts';
import { activeLlm, modelDeps, modelPickerOf, pickedModel, reviewModelOf } from './review-models.ts';
import { scopeOf, wireJudge } from './wire-judge.ts';
import { wireReviewer } from './wire-reviewer.ts';

const log = createLogger('reviewer');

export interface ReviewServices {
  /**
   * Builds the reviewer and the judges anew, from what is stored. Settings that could not be stored are handed in, and hold
   * until the host ends.
   */
  rewireReviewerAgent: (settings?: ReviewerSettings) => Promise<void>;
  /** The models that the user picked for them. */
  getReviewerModels: () => ReviewerModels;
  /**
   * Ask for it at each use: a selector that is kept would be the one from before the next rebuild.
   */
  getApprovalSentenceSelector: () => ApprovalSentenceSelector;
  /** Why a call was let pass because of an earlier answer. */
  recordReviewerDecision: (row: object) => Promise<void>;
  /** Always the one that works at the moment. */
  rationaleScopeReviewer: RationaleScopeReviewer;
}

export async function startReview(
  context: BootstrapContext,
  permissionManager: PermissionManager,
): Promise<ReviewServices> {
  const { settingsService, auditLogger } = need(context, 'settingsService', 'auditLogger');
  // These three variables are shared by the builds and the services returned below. Until the
  // first build succeeds, the selector and the scope reviewer are the unavailable ones.
  let chosen: ReviewerSettings | undefined;
  let selector: ApprovalSentenceSelector = unavailableSentenceSelector;
  let scopeReviewer: RationaleScopeReviewer = unavailableScopeReviewer;

  const builds = new LatestRun(() =>
    permissionManager.review.reconfigure(async () => {
      const deps = modelDeps(context, settingsService);
      const { settings, chainRejected, unreadable, modelRejected, rejectedModel } = readJudgeSettings(
        modelPickerOf(settingsService),
      );
      // Keeps a label even for a model that was rejected: the rejected one if it is known, else
      // 'unknown'. Without a picked or rejected model there is no label at all.
      const picked = settings.model ?? (modelRejected ? (rejectedModel ?? 'unknown') : undefined);
      const reviewer = wireReviewer({
        // Read through a function, so that each reading sees the permissions as stored at that
        // time and the latest chosen settings, not those of the moment of the build.
        readSettings: () => withChoice(chosen),
        activeLlm: settings.model ? scopeOf(settings.model) : activeLlm(settingsService),
        reviewModel: await reviewModelOf(deps, settings.model, modelRejected === true),
        ...(picked && { selectedModel: { label: labelOf(picked) } }),
        permissionManager,
      });
      // Needs the finished reviewer, so it comes second. If it rejects, the two assignments after
      // it don't run and the services keep their previous selector and scope reviewer.
      await wireJudge({
        reviewer,
        settings,
        chainRejected: chainRejected === true,
        settingsUnreadable: unreadable === true,
        // A stage whose model cannot be resolved gets undefined here, not an exception.
        providerForModel: (model) => pickedModel(deps, model),
        networkFetch: context.host.networkFetch,
        audit: auditLogger,
        permissionManager,
      });
      selector = reviewer.approvalSentenceSelector;
      scopeReviewer = reviewer.rationaleScopeReviewer;
    }),
  );
  // A failed first build is only logged, so the host still starts. The rejection of a later
  // rebuild goes to whoever called rewireReviewerAgent.
  await builds.request().catch((error: unknown) => {
    log.error('boot: automatic review is unavailable: %s', errorMessageOf(error)); // the user is asked instead
  });

  return {
    rewireReviewerAgent(settings) {
      // A call without settings keeps those handed in earlier, so an ordinary rebuild doesn't lose
      // them.
      chosen = settings ?? chosen;
      return builds.request();
    },
    getReviewerModels() {
      // Reads the stored settings again at each call, apart from any build. A stage without a
      // model of its own is listed as null, so positions match the chain.
      const { settings } = readJudgeSettings(modelPickerOf(settingsService));
      return { model: settings.model, stages: settings.chain.map(({ model }) => model ?? null) };
    },
    getApprovalSentenceSelector: () => selector,
    // The row is spread last, so a timestamp or type of its own replaces the one set here.
    recordReviewerDecision: (row) =>
      auditLogger.append({ timestamp: new Date().toISOString(), type: 'reviewer_decision', ...row }),
    rationaleScopeReviewer: { reevaluate: (question) => scopeReviewer.reevaluate(question) },
  };
}

function withChoice(reviewer: ReviewerSettings | undefined) {
  const { permissions, fault } = readPermissionSettings();
  // Only the reviewer part is replaced. The other permissions and the fault still come from
  // storage, so an invalid stored mode stays visible.
  return { permissions: reviewer ? { ...permissions, reviewer } : permissions, fault };
}

/**
 * A string, such as 'unknown', is shown as it is; vendor a with model b becomes 'a/b'.
 */
const labelOf = (model: SystemSubagentModelRef | string): string =>
  typeof model === 'string' ? model : `${model.vendor}/${model.model}`;
