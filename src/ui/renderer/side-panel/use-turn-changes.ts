/*
 * Turns the stores of a pane and its tool groups into what the agent changed. The groups give the
 * touched files, and these go with the session, the streaming flag and a turn key to the review
 * hook, whose answer is returned beside them.
 */
import { useMemo, useSyncExternalStore } from 'react';
import type { ToolGroupEntry } from '../../../shared/transcript-entries.ts';
import type { PaneStores } from '../chat/pane/pane-stores.ts';
import { useLatestTurnReview } from '../chat/pane/review/latest-turn-review.ts';
import { useChatValue } from '../chat/state/use-chat-state.ts';
import type { PreviewTarget } from '../chat/transcript/changes/turn-changes.ts';
import { touchedFiles } from './files/touched-files.ts';

/**
 * One shared array, so the targets are the same object at every render.
 */
const noTargets: readonly PreviewTarget[] = [];

/** What the agent did to files: in the whole conversation, and line by line in its latest turn. */
export function useTurnChanges(pane: PaneStores, groups: readonly ToolGroupEntry[]) {
  const { chat, surface, sessions, history } = pane;
  const streaming = useChatValue(chat, (state) => state.streaming);
  const settledTurn = useChatValue(chat, (state) => state.settledTurn);
  const { rewinds } = useSyncExternalStore(history.subscribe, history.getSnapshot);
  const { currentSessionId: sessionId, currentSessionProject } = useSyncExternalStore(
    sessions.subscribe,
    sessions.getSnapshot,
  );
  // Follows the identity of groups, which useToolGroups keeps while only text streams in.
  const files = useMemo(() => touchedFiles(groups), [groups]);
  // One key for both: with settledTurn 3 and rewinds 1 it is 4, and another rewind makes it 5.
  const turnKey = settledTurn + rewinds;
  const changes = useLatestTurnReview(
    surface,
    { sessionId, streaming, turnKey },
    { files, targets: noTargets, workspaceRoot: currentSessionProject.projectRoot },
  );
  return { files, changes, turnKey };
}
