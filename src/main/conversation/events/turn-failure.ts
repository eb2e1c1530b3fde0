import { isRecord } from '../../../shared/is-record.ts';
import {
  TURN_FAILURE_CATEGORIES,
  type TurnFailureCategory,
  type TurnFailureSummary,
} from '../../../shared/turn-event.ts';

// What surfaces other than the turn's own window may know of a failure: a category and a fixed sentence. A provider's
// message can hold addresses, account names and parts of the conversation.
const SUMMARIES: Record<TurnFailureCategory, string> = {
  provider: 'The model provider returned an error.',
  auth: 'The model API key was rejected. Check the key in settings.',
  'rate-limit': 'The model rate limit was hit. Retry shortly.',
  context: 'The conversation exceeded the model context limit.',
  network: 'The model request failed over the network.',
  model: 'The configured model was not found.',
  internal: 'An internal error stopped the turn.',
};

const BY_CLASSIFIER = new Map<string | undefined, TurnFailureCategory>([
  ['api-key', 'auth'],
  ['rate-limit', 'rate-limit'],
  ['context-length', 'context'],
  ['model', 'model'],
  ['network', 'network'],
  ['unknown', 'provider'],
]);
const BY_NOTICE = new Map<string | undefined, TurnFailureCategory>([
  ['context-error', 'context'],
  ['stream-error', 'provider'],
]);

const MAX_SUMMARY_CHARS = 200;
/** ASCII control characters, and halves of a character. */
const UNPRINTABLE = /[[\p{Cc}&&\p{ASCII}]\p{Cs}]/v;

export interface TurnFailureCause {
  classifierCategory?: string;
  systemNotice?: string;
}

export const resolveTurnFailureCategory = (cause: TurnFailureCause): TurnFailureCategory =>
  BY_CLASSIFIER.get(cause.classifierCategory) ?? BY_NOTICE.get(cause.systemNotice) ?? 'internal';

export function deriveTurnFailureSummary(cause: TurnFailureCause): TurnFailureSummary {
  const category = resolveTurnFailureCategory(cause);
  return { category, summary: SUMMARIES[category] };
}

/** A checked copy, or nothing when the value is no summary. */
export function toSafeTurnFailureSummary(value: unknown): TurnFailureSummary | undefined {
  if (!isRecord(value) || typeof value.summary !== 'string') return undefined;
  const category = TURN_FAILURE_CATEGORIES.find((known) => known === value.category);
  const summary = boundedSummaryText(value.summary);
  return category && summary ? { category, summary } : undefined;
}

export function boundedSummaryText(text: string): string {
  let bounded = '';
  for (const character of text) {
    if (UNPRINTABLE.test(character)) continue;
    if (bounded.length + character.length > MAX_SUMMARY_CHARS) break;
    bounded += character;
  }
  return bounded.trim();
}
