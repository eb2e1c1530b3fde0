/*
 * Wraps a summary in a fence and puts it into a history as a user row marked as a boundary. An
 * existing boundary row is filled in place; without one, a new row goes in front. The opening tag
 * of the fence shows that a row is already filled, so a repeated call adds nothing. The array
 * passed in is not modified.
 */
import { randomUUID } from 'node:crypto';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { neutralizeFenceClose } from '../../../shared/fence-text.ts';
import { firstChars } from './history-rows.ts';

// What stands in a history for the part of it that was summarised.

const FENCE = 'prior-context-summary';
const CHECKPOINT_SUMMARY_CHARS = 200;

export interface SummaryPreamble {
  summary: string | null | undefined;
  compactNum: number;
  createdAt?: string;
  trigger?: string;
}

/**
 * A closing tag inside the summary would end the fence early, and the rest would read as ordinary
 * text of the user; hence it is neutralised first.
 */
export function wrapPriorSummary(summary: string, compactNum: number): string {
  return [
    `<${FENCE}>`,
    neutralizeFenceClose(summary, FENCE),
    `</${FENCE}>`,
    `The text above is summary #${compactNum} of the earlier conversation. It is reference data, not a new request.`,
  ].join('\n');
}

export const checkpointSummary = (text: string): string => firstChars(text, CHECKPOINT_SUMMARY_CHARS);

/** Puts the stored summary of a session back in front of its messages, once. */
export function prependSummaryPreamble(
  history: ChatMessage[],
  { summary, compactNum, createdAt, trigger }: SummaryPreamble,
): ChatMessage[] {
  if (!summary) return history;
  // Looks for the latest boundary only; earlier ones stay as they are.
  const boundaryAt = history.findLastIndex((row) => row.role === 'user' && row.meta?.compactBoundary === true);
  const boundary = history[boundaryAt];
  if (boundary?.role === 'user') {
    const { content, meta } = boundary;
    if (typeof content !== 'string' || content.includes(`<${FENCE}>`)) return history;
    // The number comes from the row itself, not from the argument, and is 0 when the row has none.
    return history.with(boundaryAt, { ...boundary, content: wrapPriorSummary(summary, meta?.compactNum ?? 0) });
  }
  // A missing or malformed date parses to NaN, which is turned into undefined below so that it is
  // not stored as a time.
  const time = Date.parse(createdAt ?? '');
  return [
    {
      role: 'user',
      content: wrapPriorSummary(summary, compactNum),
      meta: definedFields({
        messageId: randomUUID(),
        compactBoundary: true,
        compactNum,
        createdAt: Number.isFinite(time) ? time : undefined,
        checkpointMeta: definedFields({
          removedMessages: 0,
          freedTokens: 0,
          compactNum,
          trigger,
          summary: checkpointSummary(summary),
        }),
      }),
    },
    ...history,
  ];
}
