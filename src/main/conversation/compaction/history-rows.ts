import type { ChatMessage } from '../../../shared/chat-message.ts';
import { readBoundedTextWindow } from '../../../shared/text-window.ts';
import { projectRequestInputTokens } from '../history/request-estimate.ts';
import { userContentText } from '../history/token-estimate.ts';

// How compaction looks at the rows of a conversation.

/** Stands for rows that were compacted before. */
export const isBoundary = (row: ChatMessage): boolean => row.role === 'user' && row.meta?.compactBoundary === true;

export const callsTools = (row: ChatMessage): boolean => row.role === 'assistant' && (row.toolCalls?.length ?? 0) > 0;

export const rowText = (row: ChatMessage): string => (row.role === 'user' ? userContentText(row.content) : row.content);

export const firstChars = (text: string, maximum: number): string => readBoundedTextWindow(text, 0, maximum).text;

/** As a request would carry the row, stubs included. Claude alone takes reasoning back, so its form is the longest. */
export const estimateRow = (row: ChatMessage): number =>
  projectRequestInputTokens({ systemPrompt: '', messages: [row], toolSchemas: [] }, { vendor: 'claude' }).totalTokens;

export const estimateRows = (rows: readonly ChatMessage[]): number =>
  rows.reduce((tokens, row) => tokens + estimateRow(row), 0);
