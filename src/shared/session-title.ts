import { displaySafeLabel } from './display-safe-text.ts';
import { isRecord } from './is-record.ts';
import { cleanAssistantText } from './output-directives.ts';
import { shortSessionId } from './session-ids.ts';
import { stagedEnvelopeTitle } from './staged-origins.ts';

// A conversation is named by its title, else by what was last asked in it. Lists, notifications and approvals all name it
// in the same way.

const TITLE_CHARS = 80;

export interface SessionTitleSource {
  sessionId: string;
  title?: string;
  routineTitle?: string;
  /** Rows as they come from a transcript: nothing about them is certain. */
  messages?: readonly unknown[];
}

type Translate = (key: string, vars: { id: string }) => string;

/** What a transcript shows of a text, in one line: without the host's own marks and without characters that hide. */
export function sanitizeDisplayText(text: string): string {
  return displaySafeLabel(cleanAssistantText(stagedEnvelopeTitle(text)?.title ?? text).cleanedText);
}

export function deriveSessionTitle(session: SessionTitleSource, translate: Translate): string {
  return (
    sanitizeDisplayText(session.title ?? '') ||
    latestSpokenText(session.messages ?? []) ||
    sanitizeDisplayText(session.routineTitle ?? '') ||
    translate('be_memoryManager.sessionTitleShort', { id: shortSessionId(session.sessionId) })
  );
}

function latestSpokenText(rows: readonly unknown[]): string {
  const { lastText, lastUserText } = latestTexts(rows, isSpokenRow);
  return (lastUserText || lastText).slice(0, TITLE_CHARS).trim();
}

/** The latest text of all and the latest of the user, each for display; walks back no further than it must. */
export function latestTexts(
  rows: readonly unknown[],
  counts: (meta: Record<string, unknown>) => boolean,
): { lastText: string; lastUserText: string } {
  let lastText = '';
  for (const row of rows.toReversed()) {
    if (!isRecord(row) || typeof row.content !== 'string' || !counts(isRecord(row.meta) ? row.meta : {})) continue;
    const text = sanitizeDisplayText(row.content);
    if (text === '') continue;
    lastText ||= text;
    if (row.role === 'user') return { lastText, lastUserText: text };
  }
  return { lastText, lastUserText: '' };
}

/** What the host put into the conversation is nobody's question. */
const isSpokenRow = (meta: Record<string, unknown>) =>
  meta.resumesInterruptedTurn !== true && !meta.hostInjectionId && !meta.subAgentReport;

/** Looking for the name of a conversation ends at the latest of these. */
export const isQuestion = (row: unknown): boolean => latestTexts([row], isSpokenRow).lastUserText !== '';
