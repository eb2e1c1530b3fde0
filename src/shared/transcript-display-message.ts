/*
 * Describes a transcript row by joining fields picked from the stored message's metadata, whose
 * types follow that declaration, with the row's own position, text and tool data.
 */
import type { ChatMessageMeta } from './chat-message.ts';

/** One row of a conversation as a transcript shows it. */
export interface TranscriptDisplayMessage extends Pick<
  ChatMessageMeta,
  | 'messageId'
  | 'createdAt'
  | 'displayText'
  | 'importedTrigger'
  | 'toolDisplay'
  | 'turnSummary'
  | 'checkpointMeta'
  | 'subAgentReport'
  | 'systemNotice'
  | 'interrupted'
  | 'interruptedBy'
  | 'resumesInterruptedTurn'
  | 'permissionReview'
> {
  index: number;
  role: 'user' | 'assistant' | 'tool_result';
  content: string;
  thought?: string;
  toolCalls?: {
    id: string;
    name: string;
    input: unknown;
    source?: string;
    category?: string;
    pluginId?: string;
    mcpServerId?: string;
  }[];
  /**
   * The type does not tie these three to a role, so check for their presence.
   */
  toolUseId?: string;
  toolName?: string;
  isError?: boolean;
}
