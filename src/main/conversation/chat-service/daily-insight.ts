/*
 * Turns an untyped payload about one day into a prompt, asks a text generator for a short summary,
 * and returns that summary with its time or a refusal. The payload is narrowed field by field
 * first, so malformed parts become defaults and do not stop the request. What the generator throws
 * becomes a refusal too, so callers branch on `ok`.
 */
import { definedFields } from '../../../shared/defined-fields.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { type Refusal, refusal } from './contracts.ts';

// A day of work in one or two sentences. The model gets no more than the day's figures and short excerpts.
const MAX_ROWS = 20;
const MAX_TEXT_CHARS = 240;
const MAX_SUMMARY_CHARS = 600;

const SYSTEM_PROMPT =
  'You are Qor Insights. Produce a concise, factual daily work summary from structured app telemetry only.';

export interface TextGenerator {
  generateText(prompt: string, systemPrompt?: string): Promise<string>;
}

export async function generateDailyInsight(
  generator: TextGenerator,
  input: unknown,
): Promise<{ ok: true; summary: string; generatedAt: string } | Refusal> {
  try {
    const prompt = [
      'Summarize this Qor daily work insight payload for the user.',
      'Rules: respond in the requested locale, write 1-2 concise sentences, no markdown, no bullet list, no invented facts.',
      "Mention the day's work signal, starred items, and token usage when present.",
      JSON.stringify(insightPayload(input)),
    ].join('\n');
    const text = await generator.generateText(prompt, SYSTEM_PROMPT);
    // Runs of white space, line breaks included, shrink to one space before the cut, so that the
    // 600 characters go to words. The last trim drops a space that the cut may leave at the end.
    const summary = text.replace(/\s+/g, ' ').trim().slice(0, MAX_SUMMARY_CHARS).trimEnd();
    return summary === '' ? refusal('empty-summary') : { ok: true, summary, generatedAt: new Date().toISOString() };
  } catch (error) {
    return refusal(error instanceof Error ? errorMessageOf(error) : 'summary-failed');
  }
}

function insightPayload(input: unknown): object {
  // Anything but a record is read as an empty one: date 'unknown', locale 'ko-KR', empty lists and
  // zeros.
  const { date, locale, sessions, starred, usage } = isRecord(input) ? input : {};
  const counts = isRecord(usage) ? usage : {};
  return {
    date: typeof date === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(date) ? date : 'unknown',
    locale: boundedText(locale, 32) ?? 'ko-KR',
    sessions: insightRows(sessions),
    starred: insightRows(starred),
    usage: {
      inputTokens: amountOf(counts['inputTokens']),
      outputTokens: amountOf(counts['outputTokens']),
      totalTokens: amountOf(counts['totalTokens']),
      cost: amountOf(counts['cost']),
    },
  };
}

/**
 * The cap comes before the filter, so entries that are no records use up places: if 3 of the first
 * 20 are strings, at most 17 rows remain. A row with only a role or project name is dropped.
 */
function insightRows(value: unknown): object[] {
  const rows = Array.isArray(value) ? value.slice(0, MAX_ROWS).filter(isRecord) : [];
  return rows.flatMap((row) => {
    const title = boundedText(row['title']);
    const preview = boundedText(row['preview']);
    const text = boundedText(row['text']);
    if (!title && !preview && !text) return [];
    const role = boundedText(row['role'], 48);
    return [definedFields({ title, preview, text, role, projectName: boundedText(row['projectName'], 80) })];
  });
}

/**
 * Blank text and values that are no strings both give undefined, which lets the locale fall back
 * with `??`.
 */
const boundedText = (value: unknown, maxChars = MAX_TEXT_CHARS): string | undefined =>
  typeof value === 'string' ? value.trim().slice(0, maxChars) || undefined : undefined;

/**
 * Numbers in strings count as 0, as do NaN, infinities and negatives: '12' and -5 give 0, 12.5
 * stays.
 */
const amountOf = (value: unknown): number => (Number.isFinite(value) ? Math.max(0, value as number) : 0);
