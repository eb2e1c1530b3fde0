import { t } from '../../i18n/runtime.ts';
import { shortSessionId } from '../../shared/session-ids.ts';
import { deriveSessionTitle, isQuestion, latestTexts } from '../../shared/session-title.ts';
import { parseJsonlRows } from './jsonl-rows.ts';

export const PREVIEW_CHARS = 200;

export interface SessionSummary {
  title: string;
  preview: string;
}

/** How a list shows a conversation: its name, and what was said last. */
export function deriveSessionSummary(sessionId: string, messages: unknown, routineTitle?: string): SessionSummary {
  if (!Array.isArray(messages)) {
    const title = t('be_memoryManager.sessionTitleShort', { id: shortSessionId(sessionId) });
    return { title, preview: t('be_memoryManager.sessionPreviewEmpty') };
  }
  const { lastText, lastUserText } = latestTexts(messages, (meta) => meta.resumesInterruptedTurn !== true);
  const preview = lastText || lastUserText || t('be_memoryManager.sessionPreviewEmpty');
  return {
    title: deriveSessionTitle({ sessionId, messages, routineTitle }, t),
    preview: preview.slice(0, PREVIEW_CHARS),
  };
}

/** The same of a transcript as it lies on disk. Only its end is read: the latest question and what came after it. */
export function summarizeTranscript(sessionId: string, text: string, routineTitle?: string): SessionSummary {
  const newestFirst: unknown[] = [];
  for (let end = text.length; end > 0;) {
    const start = text.lastIndexOf('\n', end - 1) + 1;
    const [row] = parseJsonlRows(text.slice(start, end), () => undefined);
    newestFirst.push(row);
    if (isQuestion(row)) break;
    end = start - 1;
  }
  return deriveSessionSummary(sessionId, newestFirst.toReversed(), routineTitle);
}
