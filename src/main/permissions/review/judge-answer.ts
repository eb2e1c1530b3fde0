/*
 * Turns the text of an outside judge into a verdict or throws a JudgeStageError of kind
 * unparseable. The checks go from the JSON as a whole to its single fields and stop at the first
 * that fails, so one bad field discards the entire answer.
 */
import { isRecord } from '../../../shared/is-record.ts';
import { JudgeStageError, type JudgeVerdict } from './judge.ts';

/** In every request, so that a judge can tell what it is asked. */
export const JUDGE_PROTOCOL_VERSION = '1';

export const MAX_JUDGE_ANSWER_BYTES = 64 * 1024;

const KEYS = ['decision', 'rationale', 'confidence', 'suggestedRule'];
const MAX_RATIONALE = 2_000;
const MAX_RULE = 500;

/** What an outside judge says, whole or not at all. */
export function parseJudgeAnswer(text: string): JudgeVerdict {
  const value = parsed(text);
  if (!isRecord(value)) return refuse('is not an object');
  // A misspelt key, such as confidance, is refused instead of being dropped unnoticed.
  const unknown = Object.keys(value).filter((key) => !KEYS.includes(key));
  if (unknown.length > 0) refuse(`has unknown keys: ${unknown.join(', ')}`);
  const { decision, rationale, confidence, suggestedRule } = value;
  if (decision !== 'allow' && decision !== 'ask' && decision !== 'deny') {
    return refuse('decision must be allow | ask | deny');
  }
  if (typeof rationale !== 'string' || rationale.trim() === '') {
    return refuse('rationale must be a non-empty string');
  }
  // Counted as given, with blanks at the ends: 2,000 characters pass and 2,001 do not.
  if (rationale.length > MAX_RATIONALE) refuse('rationale too long');
  // Both ends belong to the range, so 0 and 1 pass, while 1.5 and the text "0.5" do not.
  if (confidence !== undefined && !(typeof confidence === 'number' && confidence >= 0 && confidence <= 1)) {
    return refuse('confidence must be a number in [0, 1]');
  }
  if (suggestedRule !== undefined && !isRule(suggestedRule)) {
    return refuse('suggestedRule must be a non-empty string');
  }
  // Optional fields that were not given are left out altogether, not set to undefined.
  return {
    decision,
    rationale,
    ...(confidence !== undefined && { confidence }),
    ...(suggestedRule !== undefined && { suggestedRule }),
  };
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return refuse('is not JSON');
  }
}

const isRule = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= MAX_RULE;

function refuse(what: string): never {
  throw new JudgeStageError('unparseable', `external judge response ${what}`);
}

export const answerTooLong = (): JudgeStageError =>
  new JudgeStageError('unparseable', 'external judge response exceeds size limit');
