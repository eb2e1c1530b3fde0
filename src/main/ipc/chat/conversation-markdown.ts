/*
 * Turns chat rows into one Markdown string: a translated heading with the session and export time,
 * then a section for each row in the order given. The helpers return arrays of lines that end in
 * an empty string, so the final join leaves a blank line between blocks.
 */
import { t } from '../../../i18n/runtime.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { userContentText } from '../../conversation/history/token-estimate.ts';

/** The conversation as a document for people. */
export function conversationMarkdown(sessionId: string, exportedAt: string, rows: readonly ChatMessage[]): string {
  const head = [
    t('be_chatDomain.exportHeading'),
    '',
    t('be_chatDomain.exportSessionLine', { sessionId }),
    t('be_chatDomain.exportTimeLine', { exportedAt }),
    '',
  ];
  return [...head, ...rows.flatMap(linesOf)].join('\n');
}

function linesOf(row: ChatMessage): string[] {
  switch (row.role) {
    case 'user':
      return ['## User', '', userContentText(row.content), ''];
    case 'assistant': {
      // A quote marker stands only before the first line, so newlines in the reasoning become
      // spaces to keep all of it in the quote.
      const thought = row.thought ? [`> _reasoning:_ ${row.thought.replaceAll('\n', ' ')}`, ''] : [];
      const calls = (row.toolCalls ?? []).flatMap(({ name, input }) => [
        `### Tool call: \`${name}\``,
        '',
        ...fenced(JSON.stringify(input, null, 2), 'json'),
      ]);
      return ['## Assistant', '', ...thought, row.content, '', ...calls];
    }
    case 'tool_result': {
      const name = row.toolName ? `: \`${row.toolName}\`` : '';
      return [`### Tool result${name}${row.isError ? ' (error)' : ''}`, '', ...fenced(row.content)];
    }
  }
}

/** Output often holds fences of its own: ours is longer than any of them. */
function fenced(text: string, language = ''): string[] {
  // Without a run of three or more backticks the 0 stands and the fence has three; a run of four
  // in the text gives a fence of five.
  const longest = Math.max(0, ...Array.from(text.matchAll(/`{3,}/g), ([run]) => run.length));
  const fence = '`'.repeat(Math.max(3, longest + 1));
  return [fence + language, text, fence, ''];
}
