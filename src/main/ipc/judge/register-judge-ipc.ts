/*
 * Serves two requests: one builds a view of the judge's settings, the other changes them. A change
 * waits its turn in a queue, is checked against the models that are connected now, is saved, and
 * is then followed by a rebuild of the reviewer. If the rebuild fails, the saved change is rolled
 * back and the reviewer is built once more. The windows are told after a successful build, and the
 * answer carries a view read afresh.
 */
import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { JudgeView } from '../../../contract/types/judge.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { sameSystemSubagentModel } from '../../../shared/models/provider-route.ts';
import type { ModelPickerOptions } from '../../../shared/models/model-picker-options.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ModelRouteSettings } from '../../models/provider-loop.ts';
import { listConnectedRouteModels, type RouteModel } from '../../models/routes/system-subagent-model.ts';
import { activeLlm, modelPickerOf } from '../../permissions/review/review-models.ts';
import { readJudgeSettings } from '../../permissions/settings/judge-settings.ts';
import { JudgeSettingsError, parseJudgeModel } from '../../permissions/settings/judge-stage.ts';
import { type JudgeSettingsChange, patchJudgeSettings } from '../../permissions/settings/patch-judge-settings.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { emit, type Ipc, type IpcNeeds } from '../handle.ts';
import type { DomainLinks } from '../register-ipc.ts';

// Who judges calls in the user's place, and by which models. What is stored and what is at work stay the same: settings
// that the reviewer can't be built from are taken back.
const log = createLogger('judge');

export interface JudgeNeeds extends Pick<Ipc, 'handle'>, Pick<IpcNeeds, 'getAppWindows'> {
  readonly settingsService: SettingsService;
  /** Absent where nothing reviews calls. */
  readonly rewireReviewerAgent?: () => Promise<void>;
}

const refuse = (error: string): IpcFailure => ({ ok: false, error });

export function registerJudgeIpc(context: JudgeNeeds, links: Pick<DomainLinks, 'settingsEffects'>): void {
  const { handle, settingsService, getAppWindows, rewireReviewerAgent } = context;
  // Changes share the key 'judge' and so run one after another. If two overlapped, the rollback of
  // the first could undo what the second had saved.
  const changes = new KeyedQueue();

  handle(PERMISSIONS.judgeGet, {}, async () => ({ ok: true, ...(await judgeView(settingsService)) }));

  // The gesture travels in the same object as `settings`, and a request without it leaves an audit
  // record.
  handle(PERMISSIONS.judgeSet, { intent: 'payload', auditIntent: true }, (_sender, { settings: patch }) =>
    changes.run('judge', async () => {
      // Checked before saving, so that nothing is stored which could not be put to work.
      if (!rewireReviewerAgent) {
        log.error('Judge settings runtime wiring is unavailable');
        return refuse('judge-rewire-failed');
      }
      const models = modelPickerOf(settingsService);
      let change: JudgeSettingsChange;
      try {
        // Comes before the patch is written: a model that can't be reached is not stored, and
        // there is nothing to roll back.
        assertModelsConnected(patch, models, await connectedModels(settingsService));
        change = await patchJudgeSettings(patch, models);
      } catch (error) {
        // This error means that the patch itself was wrong; other errors mean that reading or
        // saving failed.
        if (error instanceof JudgeSettingsError) return refuse('invalid-judge-settings');
        log.error('Judge settings save failed: %s', errorMessageOf(error));
        return refuse('judge-save-failed');
      }
      // Where the models of the chat lead the reviewer too, one build serves both.
      const rewire = () => links.settingsEffects?.reviewer.rewire() ?? rewireReviewerAgent();
      // Undefined means that the reviewer now runs on the new settings.
      const refusal = await follow(change, rewire);
      if (refusal) return refusal;
      // Reached after a successful rebuild, so a change that was taken back is not announced.
      emit(getAppWindows(), PERMISSIONS.configChanged, {});
      return { ok: true, ...(await judgeView(settingsService)) };
    }),
  );
}

/**
 * Rebuilds the reviewer for a saved change. The two refusals differ in what they tell the user:
 * after 'judge-rewire-failed' the old settings are stored and at work again, after
 * 'judge-rollback-failed' that is not certain.
 */
async function follow(change: JudgeSettingsChange, rewire: () => Promise<void>): Promise<IpcFailure | undefined> {
  try {
    await rewire();
    return undefined;
  } catch (error) {
    log.error('Judge settings runtime refresh failed: %s', errorMessageOf(error));
  }
  try {
    // Has to precede the second rebuild, which would otherwise read the settings that have just
    // failed.
    await change.rollback();
    await rewire();
    return refuse('judge-rewire-failed');
  } catch (error) {
    log.error('Judge settings runtime rollback failed: %s', errorMessageOf(error));
    return refuse('judge-rollback-failed');
  }
}

/** A model is picked together with the way to it, and that way must be open now. */
function assertModelsConnected(patch: unknown, models: ModelPickerOptions, connected: readonly RouteModel[]): void {
  if (!isRecord(patch)) return; // the store says what is wrong with it
  // Stages that are not records are passed over here; their shape is left to the store to check.
  const stages = Array.isArray(patch.chain) ? patch.chain.filter(isRecord) : [];
  for (const pick of [patch.model, ...stages.map(({ model }) => model)]) {
    // Undefined leaves the model as it is and null names none, so neither has a route to check.
    if (pick === undefined || pick === null) continue;
    const ref = modelOf(pick, models);
    // A pick made for port 1 fails here once the vendor's address has moved to port 2, though
    // provider and model are the same.
    if (!ref?.route || !connected.some((entry) => sameSystemSubagentModel(entry, ref))) {
      throw new JudgeSettingsError('Selected system model route is unavailable');
    }
  }
}

/**
 * A pick that the parser rejects may still come with the model it named, and that goes on to the
 * check for a connection. Without one the result is undefined, which the caller refuses.
 */
function modelOf(pick: unknown, models: ModelPickerOptions) {
  try {
    return parseJudgeModel(pick, models);
  } catch (error) {
    return error instanceof JudgeSettingsError ? error.rejectedModel : undefined;
  }
}

async function judgeView(settingsService: SettingsService): Promise<JudgeView> {
  const reading = readJudgeSettings(modelPickerOf(settingsService));
  const { settings, issues, chainRejected, modelRejected, rejectedModel } = reading;
  const modelOptions = await connectedModels(settingsService);
  // A stored model that was rejected is still shown, so the user can see what was picked; null
  // means that no model is set.
  const model = settings.model ?? rejectedModel ?? null;
  const isConnected = modelOptions.some((entry) => model !== null && sameSystemSubagentModel(entry, model));
  const { provider = '', model: chatModel = '' } = activeLlm(settingsService);
  return {
    settings: { ...settings, model },
    issues,
    modelOptions,
    storedChainRejected: chainRejected === true,
    chatModel: { provider, model: chatModel },
    reviewerModelUnavailable: modelRejected === true || (model !== null && !isConnected),
  };
}

// The compiler cannot match one generic reader with one signature for each section.
const connectedModels = (settingsService: SettingsService): Promise<RouteModel[]> =>
  listConnectedRouteModels(settingsService as unknown as ModelRouteSettings);
