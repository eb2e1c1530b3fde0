/*
 * Works out from a question and its draft which choices are marked, what the draft becomes after a
 * choice, how the answer reads in one line and what is sent. `chosen` is the shared base: it turns
 * the one-choice and the several-choices form into one list of indices, so the functions that read
 * a draft need not tell them apart. Nothing here keeps state, and `choose` returns a new draft
 * instead of changing the one it is given.
 */
import type { AskUserQuestionResponse } from '../../../../../contract/types/agents.ts';
import type { AskUserQuestion } from '../../../../../shared/ask-user-question.ts';

/** What the user has decided about one question so far. */
export interface QuestionDraft {
  /**
   * Zero is the first choice, so this is compared with undefined and not tested for being truthy.
   */
  choiceIndex?: number;
  /** Of a question that takes several, in the order in which they were chosen. */
  choiceIndices?: readonly number[];
  freeText?: string;
}

/**
 * Only the field that fits `allowMultiple` counts; a value in the other one is ignored.
 */
const chosen = ({ allowMultiple }: AskUserQuestion, { choiceIndex, choiceIndices = [] }: QuestionDraft) =>
  allowMultiple ? choiceIndices : choiceIndex === undefined ? [] : [choiceIndex];

export const isChosen = (question: AskUserQuestion, draft: QuestionDraft, index: number): boolean =>
  chosen(question, draft).includes(index);

export function choose(question: AskUserQuestion, draft: QuestionDraft, index: number): QuestionDraft {
  // Choosing the same line again leaves it chosen; only a question that takes several can unmark.
  if (!question.allowMultiple) return { ...draft, choiceIndex: index };
  // From [0, 2], choosing 0 gives [2] and choosing 1 gives [0, 2, 1].
  const others = chosen(question, draft).filter((other) => other !== index);
  return { ...draft, choiceIndices: isChosen(question, draft, index) ? others : [...others, index] };
}

export const isAnswered = (question: AskUserQuestion, draft: QuestionDraft): boolean =>
  chosen(question, draft).length > 0 || Boolean(draft.freeText?.trim());

/** Empty for a question without an answer. */
export const answerSummary = (question: AskUserQuestion, draft: QuestionDraft): string =>
  [...chosen(question, draft).map((index) => question.choices[index]), draft.freeText?.trim()]
    .filter(Boolean)
    .join(' · ');

export function answerOf(
  question: AskUserQuestion,
  draft: QuestionDraft,
): NonNullable<AskUserQuestionResponse['answers']>[number] {
  // An index without a choice drops out here. The labels keep the order in which they were chosen.
  const labels = chosen(question, draft).flatMap((index) => question.choices[index] ?? []);
  const freeText = draft.freeText?.trim();
  // Spreading false, undefined or an empty string adds no key, so an unanswered question gives {}.
  return {
    ...(question.allowMultiple ? labels.length > 0 && { choices: labels } : labels[0] && { choice: labels[0] }),
    ...(freeText && { freeText }),
  };
}

export const alternativesOf = ({ altIndices = [], recommendedIndex, choices }: AskUserQuestion): readonly number[] =>
  altIndices.filter((index) => choices[index] !== undefined && index !== recommendedIndex);

const SHOWN_LABEL = 14;

export function reviewLabel({ summaryHint, question }: AskUserQuestion): string {
  if (summaryHint) return summaryHint;
  const letters = Array.from(question.trim()); // never half of a character
  // Fifteen characters become thirteen and the ellipsis, fourteen in all; fourteen stay whole.
  return letters.length > SHOWN_LABEL ? `${letters.slice(0, SHOWN_LABEL - 1).join('')}…` : letters.join('');
}
