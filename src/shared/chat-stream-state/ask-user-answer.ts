/*
 * Turns the JSON result of a question tool call into an entry with one labelled row for each
 * answer that says something. The result supplies the values and the tool's input supplies the
 * questions, matched by position. Both are treated as unknown data, so a wrong shape leads to no
 * entry or a fallback label, not to an exception.
 */
import { t } from '../../i18n/translate.ts';
import { isRecord } from '../is-record.ts';
import { isUnicodeBoundary } from '../text-window.ts';
import type { AskUserAnswerEntry, ToolRow } from '../transcript-entries.ts';

// What the user answered to the agent's questions, read back from the tool's result so that a reopened chat shows it too.
const MAX_LABEL_CHARS = 14;

export function deriveAskUserAnswer(
  tool: Pick<ToolRow, 'name' | 'toolUseId' | 'input' | 'result'>,
): AskUserAnswerEntry | undefined {
  if (tool.name !== 'ask_user_question' || !tool.result) return undefined;
  const result = parseRecord(tool.result);
  const entry = { kind: 'ask_user_answer', sourceToolUseId: tool.toolUseId } as const;
  // Checked before the answers, so a dismissal gives an entry with no rows even when there is no
  // list of answers.
  if (result?.dismissed === true) return { ...entry, dismissed: true, rows: [] };
  if (!Array.isArray(result?.answers)) return undefined;

  const questions = isRecord(tool.input) && Array.isArray(tool.input.questions) ? tool.input.questions : [];
  // The index counts skipped answers too, so each label stays with its own question. If only the
  // third answer has text, its row uses the third question.
  const rows = result.answers.flatMap((answer: unknown, index) => {
    const value = isRecord(answer) ? formatAskAnswerValue(answer) : '';
    return value === '' ? [] : [{ label: askAnswerLabel(questions[index], index), value }];
  });
  return rows.length > 0 ? { ...entry, rows } : undefined;
}

function parseRecord(json: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined; // the tool failed and says so in words
  }
}

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

export function formatAskAnswerValue(answer: Record<string, unknown>): string {
  const choice = trimmed(answer.choice);
  const several = Array.isArray(answer.choices) ? answer.choices.map(trimmed).filter(Boolean) : [];
  // A single choice takes precedence over a list of choices.
  const chosen = choice ? [choice] : several;
  const typed = trimmed(answer.freeText);
  return [
    chosen.length > 0 && `${t('askUserQuestionCard.answerChoicePrefix')}: ${chosen.join(', ')}`,
    typed && `${t('askUserQuestionCard.answerFreeTextPrefix')}: ${typed}`,
  ]
    .filter(Boolean)
    .join(' / ');
}

export function askAnswerLabel(question: unknown, index: number): string {
  const { summaryHint, question: text } = isRecord(question) ? question : {};
  const label = trimmed(summaryHint) || shortened(trimmed(text));
  return label || t('be_chatStreamState.answerLabel', { index: String(index + 1) });
}

function shortened(text: string): string {
  if (text.length <= MAX_LABEL_CHARS) return text;
  // Leaves one place for the ellipsis: 15 characters become 13 and the ellipsis. If place 13 is no
  // character boundary, the cut moves back to 12.
  const end = MAX_LABEL_CHARS - 1;
  return `${text.slice(0, isUnicodeBoundary(text, end) ? end : end - 1)}…`;
}
