/*
 * Turns plugin cards and stored answers into one sorted list of proposals. A card can bring a
 * first task and highlights; both pass the same inner check, which drops what has no copy in the
 * asked locale, has an unusable key or is already answered. What is left is sorted and then
 * stripped of its sort fields. Nothing is loaded or stored here: the caller brings the answers and
 * keeps the set of keys answered in this run.
 */
import type { OnboardingProposal, ProposalDisposition } from '../../../contract/types/onboarding.ts';
import { isRecord } from '../../../shared/is-record.ts';

// What installed plugins suggest to do first with them, in one order.

interface Copy {
  headline: string;
  body: string;
  actionLabel: string;
}
type ByLocale<T> = Readonly<Record<string, T | undefined>>;

/** Of a plugin's manifest. */
export interface OnboardingBlock {
  firstTask?: { locales: ByLocale<Copy & { composerPrompt: string }>; priority: number };
  highlights?: readonly { id: string; copy: ByLocale<Copy>; action: unknown; priority?: number }[];
}

export interface OnboardingCard {
  id: string;
  name?: string;
  loadStatus: string;
  active: boolean;
  onboarding?: OnboardingBlock;
}

export interface ProposalQuery {
  cards: readonly OnboardingCard[];
  /** Stored: "later" holds until the application is started again. */
  answers: Readonly<Record<string, { disposition: ProposalDisposition } | undefined>>;
  answeredThisRun: ReadonlySet<string>;
  locale: string;
}

const FIRST_TASK_ID = 'first-task';
const USUAL_PRIORITY = 100;
/**
 * Compared before the priority, so a first task with priority 500 still comes before a highlight
 * with priority 1.
 */
const RANKS = { firstTask: 0, highlight: 1 };

/**
 * The colon is in neither character class, so a key splits in one way only: "a:b:c" does not
 * match.
 */
const PROPOSAL_KEY = /^[a-zA-Z0-9._-]{1,214}:[a-zA-Z0-9._-]{1,128}$/;
export const isProposalKey = (value: unknown): value is string => typeof value === 'string' && PROPOSAL_KEY.test(value);

/**
 * Compares by code units and not by the rules of a language, so the order is the same in each
 * locale: "B" goes before "a".
 */
const compareText = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);

export function computeOnboardingProposals({
  cards,
  answers,
  answeredThisRun,
  locale,
}: ProposalQuery): OnboardingProposal[] {
  const found: { proposal: OnboardingProposal; rank: number; priority: number }[] = [];
  const consider = (
    pluginId: string,
    proposalId: string,
    copy: Copy | undefined,
    order: { rank: number; priority: number },
    action: unknown,
  ) => {
    const key = `${pluginId}:${proposalId}`;
    if (!isRecord(copy) || !isProposalKey(key)) return; // one that cannot be answered would never go away
    // No answer leaves the key open, and so does a stored "later", which is why the set of this
    // run is asked as well.
    const isSettled = Object.hasOwn(answers, key) && answers[key]?.disposition !== 'later';
    if (isSettled || answeredThisRun.has(key)) return;
    const { headline, body, actionLabel } = copy;
    found.push({ proposal: { key, pluginId, proposalId, headline, body, actionLabel, action }, ...order });
  };

  for (const { id, onboarding = {} } of cards) {
    const { firstTask, highlights = [] } = onboarding;
    if (firstTask) {
      // It may be undefined for this locale; the optional read of the prompt below leaves it to
      // consider to drop the task.
      const copy = firstTask.locales[locale];
      const order = { rank: RANKS.firstTask, priority: firstTask.priority };
      consider(id, FIRST_TASK_ID, copy, order, { kind: 'composer', prompt: copy?.composerPrompt });
    }
    for (const { id: proposalId, copy, action, priority = USUAL_PRIORITY } of highlights) {
      consider(id, proposalId, copy[locale], { rank: RANKS.highlight, priority }, action);
    }
  }
  // Lower numbers go first, and the two ids break ties, so the result does not depend on the order
  // of the cards.
  return found
    .toSorted(
      (a, b) =>
        a.rank - b.rank ||
        a.priority - b.priority ||
        compareText(a.proposal.pluginId, b.proposal.pluginId) ||
        compareText(a.proposal.proposalId, b.proposal.proposalId),
    )
    .map(({ proposal }) => proposal);
}
