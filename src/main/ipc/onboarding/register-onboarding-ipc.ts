/*
 * Answers the requests about proposals and tours. Listing and answering proposals both end in the
 * same staging step, which filters the plugin cards, reads the stored answers, computes what is
 * pending and shows the first of it in the overlay. Tour requests go to a TourStateStore, except
 * for the start, which is passed on to the windows. The queue, the store and the set of answered
 * keys are made once per registration, so a proposal put off with "later" stays hidden until the
 * set is made anew.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import { type IpcFailure, UNAUTHORIZED_FRAME_RESULT } from '../../../contract/ipc-result.ts';
import type { OnboardingProposal, ProposalDisposition, TourState } from '../../../contract/types/onboarding.ts';
import { normalizeLocale } from '../../../i18n/locale.ts';
import { OVERLAY_V1 } from '../../../shared/ipc-channels.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { KeyedQueue } from '../../../shared/keyed-queue.ts';
import type { OverlayItem } from '../../../shared/overlay-item.ts';
import type { FeatureFlags } from '../../../shared/settings/features.ts';
import { homeNamespace } from '../../home/home-namespace.ts';
import { createLogger } from '../../logging/logger.ts';
import { emit, type Ipc } from '../handle.ts';
import type { MessageSender, MessageWindow } from '../messages.ts';
import { computeOnboardingProposals, isProposalKey, type OnboardingCard } from './proposals.ts';
import { TourStateStore } from './tour-state-store.ts';

const log = createLogger('onboarding');

interface OnboardingNeeds extends Pick<Ipc, 'handle'> {
  readonly getAppWindows: () => readonly MessageWindow[];
  readonly settingsService: { get(section: 'features'): Readonly<FeatureFlags> };
  /** Without plugins there is nothing to propose. */
  readonly pluginRuntime?: { listPluginCards(toolRegistry?: unknown): readonly OnboardingCard[] };
  readonly toolRegistry?: unknown;
}

type Answers = Record<string, { disposition: ProposalDisposition }>;

const ANSWERS = 'proposal-answers.json';
/**
 * Typed as unknown so that includes takes an unchecked value from a request, while satisfies still
 * holds the three words to the type.
 */
const DISPOSITIONS: readonly unknown[] = ['accepted', 'never', 'later'] satisfies ProposalDisposition[];
const MAX_SCENARIO_CHARS = 128;

const refusal = { ...UNAUTHORIZED_FRAME_RESULT, message: 'sender frame is not authorized' };
const refuse = (error: string, message: string): IpcFailure => ({ ok: false, error, message });

/**
 * Logs the error and also puts its message in the answer; the kind "read" gives the code
 * "read-failed".
 */
function failure(kind: 'read' | 'write', request: string, error: unknown): IpcFailure {
  log.warn({ err: error }, '%s failed', request);
  return refuse(`${kind}-failed`, error instanceof Error ? error.message : `unknown ${kind} failure`);
}

/**
 * Gives undefined for what is not a string, is empty or is longer than 128 characters, so callers
 * only have to test for a falsy value.
 */
const scenarioOf = (request: unknown): string | undefined => {
  const scenarioId = isRecord(request) ? request.scenarioId : undefined;
  const isId = typeof scenarioId === 'string' && scenarioId !== '' && scenarioId.length <= MAX_SCENARIO_CHARS;
  return isId ? scenarioId : undefined;
};
const NO_SCENARIO = refuse('invalid-scenario-id', 'scenarioId must be a non-empty string');

/** What a new user is shown of the application, and then of each plugin. */
export function registerOnboardingIpc(context: OnboardingNeeds): void {
  const { handle } = context;
  const { onboarding, tour } = CHANNELS;
  const folder = homeNamespace('onboarding');
  const tours = new TourStateStore();
  const writes = new KeyedQueue();
  const answeredThisRun = new Set<string>();

  /** The first one goes up as a card in the window that asked. */
  async function stagePendingProposals(sender: MessageSender, locale: unknown): Promise<OnboardingProposal[]> {
    // Without a plugin runtime the list is empty, which ends in an empty answer and no card, not
    // in a failure.
    const cards = (context.pluginRuntime?.listPluginCards(context.toolRegistry) ?? []).filter(
      ({ loadStatus, active, onboarding: block }) => loadStatus === 'loaded' && active && block,
    );
    const answers = await folder.readJson<Answers>(ANSWERS, {});
    const pending = computeOnboardingProposals({ cards, answers, answeredThisRun, locale: normalizeLocale(locale) });
    const [first] = pending;
    // The overlay id is built from the key, as in "proposal:mail:first-task", so the same proposal
    // staged twice has the same id. The plugin's id takes the place of a name that is missing or
    // blank.
    if (first) {
      const { key, pluginId, proposalId, action, headline, body, actionLabel } = first;
      const item: OverlayItem = {
        id: `proposal:${key}`,
        pluginDisplayName: cards.find(({ id }) => id === pluginId)?.name?.trim() || pluginId,
        source: { kind: 'proposal', pluginId, proposalId, action },
        title: headline,
        summary: body,
        running: false,
        primaryActionLabel: actionLabel,
        createdAt: new Date().toISOString(),
      };
      emit(sender, OVERLAY_V1.show, item);
    }
    return pending;
  }

  handle(onboarding.listPending, { refusal }, async (sender, request) => {
    try {
      return { ok: true, pending: await stagePendingProposals(sender, request?.locale) };
    } catch (error) {
      return failure('read', 'list-pending', error);
    }
  });

  handle(onboarding.answer, { refusal }, async (sender, request: unknown) => {
    const { key, disposition, locale } = isRecord(request) ? request : {};
    if (!isProposalKey(key)) return refuse('invalid-proposal-key', 'key must be shaped <pluginId>:<proposalId>');
    if (!DISPOSITIONS.includes(disposition)) {
      return refuse('invalid-disposition', 'disposition must be accepted, never, or later');
    }
    try {
      // Reading and writing are one task in the queue because a write replaces the whole file: if
      // two answers started from the same state, the later write would drop the key of the earlier
      // one.
      await writes.run(ANSWERS, async () => {
        const answers = await folder.readJson<Answers>(ANSWERS, {});
        await folder.writeJson(ANSWERS, { ...answers, [key]: { disposition } });
      });
      // Added once the write has succeeded and before the next staging. Without it a "later" would
      // come up again at once, since a stored "later" does not hide a proposal.
      answeredThisRun.add(key);
      return { ok: true, pending: await stagePendingProposals(sender, locale) };
    } catch (error) {
      return failure('write', 'answer', error);
    }
  });

  handle(tour.getState, { refusal }, async () => {
    try {
      // A flag that is not set counts as not knowing the application. It has an effect only while
      // no tour state is stored.
      const knowsApplication = context.settingsService.get('features').onboardingCompleted === true;
      return { ok: true, state: await tours.read({ knowsApplication }) };
    } catch (error) {
      log.warn({ err: error }, 'read or legacy import failed');
      // The window gets a fixed text here; the error itself goes to the log only.
      return refuse('read-failed', 'Unable to read tour state');
    }
  });

  // Completing and dismissing share the check of the id and the answer to a failure, so mutate is
  // called only with an id that passed. The name serves the log.
  const handleScenarioMutation = (
    channel: typeof tour.markComplete | typeof tour.dismiss,
    name: string,
    mutate: (scenarioId: string) => Promise<TourState>,
  ) =>
    handle(channel, { refusal }, async (_sender, request) => {
      const scenarioId = scenarioOf(request);
      if (!scenarioId) return NO_SCENARIO;
      try {
        return { ok: true, state: await mutate(scenarioId) };
      } catch (error) {
        return failure('write', name, error);
      }
    });
  handleScenarioMutation(tour.markComplete, 'mark-complete', (id) => tours.markCompleted(id));
  handleScenarioMutation(tour.dismiss, 'dismiss', (id) => tours.markDismissed(id));

  handle(tour.start, { refusal }, (_sender, request) => {
    const scenarioId = scenarioOf(request);
    if (!scenarioId) return NO_SCENARIO;
    // Nothing is stored at the start: the state changes when the tour is marked completed or
    // dismissed. The windows are asked for anew each time.
    emit(context.getAppWindows(), tour.start, { scenarioId });
    return { ok: true, scenarioId };
  });
}
