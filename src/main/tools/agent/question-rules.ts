/*
 * Turns loose input into the shapes that a question card works with, or into undefined where it
 * does not fit. `normalizeQuestion` is strict about the question and its choices, but merely drops
 * optional extras that are wrong. `validateAnswers` then holds each answer against the question at
 * the same position. Answers name choices by their text, so they must match the trimmed text that
 * normalizing has produced.
 */
import type { AskUserQuestion, AskUserQuestionRequest } from '../../../shared/ask-user-question.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';

// What a card can show, and which answers fit it. Questions come from a model and answers from a window: neither is
// trusted to have kept to the rules.

export const MAX_QUESTIONS_PER_CARD = 4;
export const MAX_CHOICES = 3;
export const MAX_CHOICE_CHARS = 20;
export const MAX_PLACEHOLDER_CHARS = 40;
const MAX_FREE_TEXT_CHARS = 500;

/**
 * The first form answers a question with one pick, the second one with `allowMultiple`, and the
 * third is typed text alone.
 */
export type AskUserQuestionAnswer =
  | { choice: string; freeText?: string }
  | { choices?: string[]; freeText?: string }
  | { freeText: string };

export type AskUserQuestionResult =
  | { requestId: string; answers: AskUserQuestionAnswer[] }
  | { requestId: string; dismissed: true };

export interface QuestionResponse {
  readonly requestId: string;
  readonly answers?: unknown;
  readonly dismissed?: boolean;
}

/**
 * Trims before it measures, so spaces at the ends do not count. Text over the limit gives
 * undefined and is not cut short.
 */
export const trimmedText = (value: unknown, maxChars = Infinity): string | undefined => {
  const text = typeof value === 'string' ? value.trim() : '';
  return text !== '' && text.length <= maxChars ? text : undefined;
};

export const areUnique = (values: readonly unknown[]): boolean => new Set(values).size === values.length;

/** Nothing for what no card can show. */
export function normalizeQuestion(value: unknown): AskUserQuestion | undefined {
  if (!isRecord(value) || !Array.isArray(value['choices'])) return undefined;
  const question = trimmedText(value['question']);
  const allowFreeText = value['allowFreeText'] === true || undefined;
  // A choice that is blank, too long or no string becomes undefined but keeps its place;
  // `isListOfTexts` below then refuses the whole question.
  const choices = value['choices'].map((choice) => trimmedText(choice, MAX_CHOICE_CHARS));
  // An empty list of choices passes only with free text, since the user could otherwise answer
  // nothing.
  const isOffer = choices.length <= MAX_CHOICES && (choices.length > 0 || allowFreeText);
  // Uniqueness is tested on the trimmed texts: "Yes" and " Yes " are the same choice, and an
  // answer could not tell them apart.
  if (question === undefined || !isOffer || !isListOfTexts(choices) || !areUnique(choices)) return undefined;
  // With two choices only 0 and 1 pass; -1, 2, 0.5 and "1" do not. A wrong index is left out and
  // does not refuse the question.
  const isIndex = (index: unknown): index is number =>
    Number.isInteger(index) && Object.hasOwn(choices, index as number);
  const recommendedIndex = isIndex(value['recommendedIndex']) ? value['recommendedIndex'] : undefined;
  return definedFields({
    question,
    choices,
    recommendedIndex,
    altIndices: alternatives(value['altIndices'], recommendedIndex, isIndex),
    allowMultiple: value['allowMultiple'] === true || undefined,
    allowFreeText,
    placeholder: allowFreeText && trimmedText(value['placeholder'], MAX_PLACEHOLDER_CHARS),
    summaryHint: trimmedText(value['summaryHint']),
  }) as AskUserQuestion;
}

const isListOfTexts = (values: readonly unknown[]): values is string[] =>
  values.every((value) => typeof value === 'string');

function alternatives(
  value: unknown,
  recommended: number | undefined,
  isIndex: (index: unknown) => index is number,
): number[] | undefined {
  if (!Array.isArray(value)) return undefined;
  // With three choices and 0 recommended, [1, 1, 0, 7] loses 7 as no index, then the second 1 as a
  // duplicate, then 0 as the recommended one, which leaves [1].
  const indices = [...new Set(value.filter(isIndex))].filter((index) => index !== recommended);
  return indices.length > 0 ? indices : undefined;
}

/** Nothing for an answer that does not fit: the card stays, and the user may answer again. */
export function validateAnswers(
  { id: requestId, questions }: AskUserQuestionRequest,
  { answers, dismissed }: QuestionResponse,
): AskUserQuestionResult | undefined {
  // A dismissal wins even when answers come with it.
  if (dismissed === true) return { requestId, dismissed: true };
  if (!Array.isArray(answers) || answers.length !== questions.length) return undefined;
  const accepted = questions.map((question, index) => acceptedAnswer(question, answers[index]));
  // One answer that does not fit refuses them all; no partial result is handed on.
  return accepted.includes(undefined) ? undefined : { requestId, answers: accepted as AskUserQuestionAnswer[] };
}

function acceptedAnswer(question: AskUserQuestion, answer: unknown): AskUserQuestionAnswer | undefined {
  if (!isRecord(answer)) return undefined;
  const freeText = trimmedText(answer['freeText'], MAX_FREE_TEXT_CHARS);
  // Free text that is present but not allowed, blank or over the limit refuses the answer, so the
  // user's words are not dropped silently.
  if (answer['freeText'] !== undefined && (!question.allowFreeText || freeText === undefined)) return undefined;
  const typed = freeText === undefined ? {} : { freeText };

  if (question.allowMultiple) {
    // Missing `choices` count as no picks, which is fine as long as there is free text.
    const { choices: picked = [] } = answer;
    const isPick = Array.isArray(picked) && areUnique(picked) && picked.every((one) => question.choices.includes(one));
    if (!isPick || (picked.length === 0 && freeText === undefined)) return undefined;
    // Going over the question's own list puts the picks in card order: for choices A, B, C the
    // picks [C, A] become [A, C].
    const choices = question.choices.filter((choice) => picked.includes(choice));
    return { ...(choices.length > 0 && { choices }), ...typed };
  }
  const { choice } = answer;
  // Only undefined counts as no choice; null goes on to the next line and is refused.
  if (choice === undefined) return freeText === undefined ? undefined : { freeText };
  return typeof choice === 'string' && question.choices.includes(choice) ? { choice, ...typed } : undefined;
}
