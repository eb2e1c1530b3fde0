/*
 * Lets the model put a card of questions to the user and wait for the answers. The tool checks the
 * whole card, translates what the model wrote into what the card shows, and hands it to the gate,
 * whose promise ends with answers or a dismissal. Faulty input is refused with a reason that the
 * model can act on, while a dismissal is an ordinary answer and no error. The schema tells the
 * model the limits, and `readQuestion` checks the input again for itself.
 */
import { t } from '../../../i18n/runtime.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { type AgentTool, agentTool, answer, refuse, sessionIdOf } from '../agent-tool.ts';
import type { AskUserQuestionGate } from './question-gate.ts';
import {
  areUnique,
  MAX_CHOICE_CHARS,
  MAX_CHOICES,
  MAX_PLACEHOLDER_CHARS,
  MAX_QUESTIONS_PER_CARD,
  trimmedText,
} from './question-rules.ts';

/** What fits on a chip. No character is narrower than its length, so the gate takes whatever fits. */
const CHOICE_CHIP_COLUMNS = MAX_CHOICE_CHARS;

/** The card has a field for these answers: a chip that says so would only hide it. */
const FREE_TEXT_CHOICE_LABELS = new Set([
  ...['other', 'others', 'other...', 'something else', 'type my own', 'type your own', 'custom', 'free text'],
  ...['기타', '다른 답변', '직접 입력', '직접 작성'],
]);

interface AskUserQuestionNeeds {
  readonly getGate: () => AskUserQuestionGate | null | undefined;
  /** One prompt is run from a command line, and nobody looks. */
  readonly isUnattended?: boolean;
}

export function createAskUserQuestionTool({ getGate, isUnattended }: AskUserQuestionNeeds): AgentTool {
  return agentTool({
    name: 'ask_user_question',
    description: t('be_askUserQuestion.toolDescription'),
    category: 'meta',
    decisionOverride: 'always-allow-with-audit',
    required: ['questions'],
    properties: { questions: questionsSchema() },
    async execute(input, context) {
      // Comes before the other checks, so a run without a user needs neither a gate nor a session.
      // The answer is no error and tells the model how to go on.
      if (isUnattended) return answer(UNATTENDED);
      // Fetched at each call, so the tool can be created before there is a gate.
      const gate = getGate();
      if (!gate) return refuse('ask_user_question gate not configured (no active window)');
      const sessionId = sessionIdOf(context);
      if (!sessionId) return refuse('ask_user_question requires an executing session');
      const { questions } = input;
      if (!Array.isArray(questions) || questions.length === 0) {
        return refuse('questions[] is required and must contain at least one item');
      }
      if (questions.length > MAX_QUESTIONS_PER_CARD) {
        return refuse(`questions[] capped at ${MAX_QUESTIONS_PER_CARD} per card`);
      }
      // The gate is asked only after all questions have been read. One faulty question refuses the
      // whole card, and the user does not see half of it.
      const asked: object[] = [];
      for (const question of questions) {
        const read = readQuestion(isRecord(question) ? question : {});
        if (typeof read === 'string') return refuse(read);
        asked.push(read);
      }
      const result = await gate.ask({ questions: asked, sessionId, abortSignal: context.abortSignal });
      return answer('dismissed' in result ? { answers: [], dismissed: true } : { answers: result.answers });
    },
  });
}

const UNATTENDED = {
  answers: [],
  dismissed: true,
  reason: 'unattended run: no user is present to answer',
  guidance: 'Choose the option you judge best, say which one you chose and why, and continue.',
};

/** What is left for the gate to tidy, or what is wrong with the question. */
function readQuestion(input: Record<string, unknown>): object | string {
  const question = trimmedText(input['question']);
  if (question === undefined) return 'every questions[].question must be a non-empty string';
  if (!Array.isArray(input['choices'])) return 'each question must provide a choices array';
  // Something that is not usable text becomes undefined here and fails the check below, which is
  // what makes the later `label!` hold.
  const labels = input['choices'].map((choice) => trimmedText(choice));
  if (!labels.every((label) => label !== undefined && displayColumns(label) <= CHOICE_CHIP_COLUMNS)) {
    return `each choice must be a non-empty string that fits the chip: at most ${CHOICE_CHIP_COLUMNS} display columns (a Latin character is one, a CJK character two)`;
  }
  // `from` keeps the place that the chip had in the model's own list, which the indices below
  // refer to.
  const kept = labels.flatMap((label, from) =>
    FREE_TEXT_CHOICE_LABELS.has(label!.toLowerCase()) ? [] : { label: label!, from },
  );
  // Dropping a chip such as "Other" switches the text field on, so the user keeps the way to
  // answer that the chip promised.
  const allowFreeText = input['allowFreeText'] === true || kept.length < labels.length;
  const choices = kept.map(({ label }) => label);
  // Counted after the dropping, so three chips and an "Other" pass, while four real ones do not.
  if (choices.length > MAX_CHOICES) return `each question must provide at most ${MAX_CHOICES} choices`;
  if (choices.length === 0 && !allowFreeText) {
    return 'each question must offer an answer — provide choices[] or set allowFreeText:true';
  }
  if (!areUnique(choices)) return 'each question must provide unique choices';

  // The model counts the chips that it wrote.
  const placeOf = (index: unknown) => kept.findIndex(({ from }) => from === index);
  // The spread comes first, so the checked values replace the raw ones, while other fields such as
  // `placeholder` reach the gate as the model wrote them.
  return {
    ...input,
    question,
    choices,
    allowFreeText,
    allowMultiple: input['allowMultiple'] === true && choices.length > 0,
    recommendedIndex: placeOf(input['recommendedIndex']),
    altIndices: Array.isArray(input['altIndices']) ? input['altIndices'].map(placeOf) : [],
  };
}

const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]/;

/** Characters beyond the first plane are mostly wide, too. */
function displayColumns(text: string): number {
  let columns = 0;
  // The loop goes by code point, so a surrogate pair arrives as one string of length 2 and counts
  // as two columns. "Yes 네" takes 4 + 2 = 6. The pattern has no global flag, so `test` keeps no
  // position between characters.
  for (const character of text) columns += character.length === 2 || WIDE.test(character) ? 2 : 1;
  return columns;
}

function questionsSchema() {
  const describe = (name: string, values?: Record<string, string>) => t(`be_askUserQuestion.${name}`, values);
  // Counts from 0 over the chips as the model writes them, before any is dropped.
  const index = { type: 'integer', minimum: 0, maximum: MAX_CHOICES - 1 };
  // The schema limits a label by characters, but `readQuestion` measures columns. A label of
  // eleven Hangul syllables thus fits the schema and is still refused, with a message that
  // explains the difference.
  return {
    type: 'array',
    minItems: 1,
    maxItems: MAX_QUESTIONS_PER_CARD,
    description: describe('questionsDesc', { max: String(MAX_QUESTIONS_PER_CARD) }),
    items: {
      type: 'object',
      required: ['question', 'choices'],
      properties: {
        question: { type: 'string', description: describe('questionItemDesc') },
        choices: {
          type: 'array',
          maxItems: MAX_CHOICES,
          uniqueItems: true,
          items: { type: 'string', minLength: 1, maxLength: MAX_CHOICE_CHARS },
          description: describe('choicesDesc'),
        },
        recommendedIndex: { ...index, description: describe('recommendedIndexDesc') },
        altIndices: { type: 'array', maxItems: MAX_CHOICES, items: index, description: describe('altIndicesDesc') },
        allowMultiple: { type: 'boolean', description: describe('allowMultipleDesc') },
        allowFreeText: { type: 'boolean', description: describe('allowFreeTextDesc') },
        placeholder: { type: 'string', maxLength: MAX_PLACEHOLDER_CHARS, description: describe('placeholderDesc') },
        summaryHint: { type: 'string', description: describe('summaryHintDesc') },
      },
    },
  };
}
