import { definedFields } from '../../shared/defined-fields.ts';
import type { SessionStoreName } from '../../shared/session-rows.ts';
import type { ToolExecutionContext } from '../tool-execution/contracts.ts';
import type { MemoryNoteOrigin, MemoryReadScope } from './contracts.ts';
import type { NoticeTarget } from './save-notices.ts';

// What the tools of the memory know of the turn that calls them.

type Context = Pick<ToolExecutionContext, 'metadata'>;

/** Something in this turn did not come from the user's keyboard, or nobody can say that all of it did. */
export const isTaintedTurn = ({ metadata }: Context): boolean => metadata.memoryWriteTainted !== false;

export const readScopeOf = ({ metadata }: Context): MemoryReadScope => ({
  ...metadata.memoryProject,
  includeUnscoped: metadata.memoryIncludeUnscoped === true,
});

export const noticeTargetOf = ({ metadata: { sessionId, turnMessageId } }: Context): NoticeTarget | undefined =>
  sessionId === undefined ? undefined : definedFields({ sessionId, anchorMessageId: turnMessageId });

export function noteOriginOf(context: Context, store: SessionStoreName | undefined): MemoryNoteOrigin | undefined {
  const { sessionId, turnMessageId: messageId } = context.metadata;
  return sessionId === undefined ? undefined : definedFields({ v: 1, sessionId, messageId, store });
}
