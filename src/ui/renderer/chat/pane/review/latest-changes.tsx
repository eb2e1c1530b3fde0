/*
 * Gathers the file operations from the tool calls in the chat, joins them with the review fetched
 * for the latest turn and shows a summary. Fetching and joining happen in `useLatestTurnReview`;
 * this component supplies the key that tells it when to start anew. With no changed files it draws
 * nothing.
 */
import { useMemo, useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../../../bridge/globals.ts';
import { useChatValue } from '../../state/use-chat-state.ts';
import { LatestTurnSummary } from '../../transcript/changes/latest-turn-summary.tsx';
import { fileOperationsOfCall } from '../activity/file-operations.ts';
import { useSidePanel } from '../documents/side-panel-of-pane.ts';
import type { PaneStores } from '../pane-stores.ts';
import { useLatestTurnReview } from './latest-turn-review.ts';

/**
 * One shared array: a new [] on each render would make the memo in `useLatestTurnReview` compute
 * every time.
 */
const noTargets: readonly never[] = [];

/** The files that the latest turn changed. A click shows one beside the chat. */
export function LatestChanges({
  pane: { chatGroupId, chat, surface, sessions, history },
  sessionId,
}: {
  pane: PaneStores;
  sessionId: string;
}) {
  const panel = useSidePanel(chatGroupId);
  const streaming = useChatValue(chat, (state) => state.streaming);
  const settledTurn = useChatValue(chat, (state) => state.settledTurn);
  const { rewinds } = useSyncExternalStore(history.subscribe, history.getSnapshot);
  // Either count moving on gives a new key: with `settledTurn` at 4, `rewinds` going from 1 to 2
  // takes it from 5 to 6.
  const turnKey = settledTurn + rewinds;
  const { currentSessionProject } = useSyncExternalStore(sessions.subscribe, sessions.getSnapshot);
  // Reads the entries once per key instead of subscribing to them, so streaming does not go
  // through all the calls again and again.
  const files = useMemo(
    () =>
      chat
        .getSnapshot()
        .entries.flatMap((entry) => (entry.kind === 'tool_group' ? entry.tools.flatMap(fileOperationsOfCall) : [])),
    [chat, sessionId, turnKey], // oxlint-disable-line react/exhaustive-deps -- calls end with their turn
  );
  const changes = useLatestTurnReview(
    surface,
    { sessionId, streaming, turnKey },
    { files, targets: noTargets, workspaceRoot: currentSessionProject.projectRoot },
  );
  // Stands after the hooks, which have to run on every render.
  if (changes.latestFiles.length === 0) return null;
  // Without a side panel the click reveals the file through the workspace instead.
  return <LatestTurnSummary changes={changes} onReveal={panel?.openReview ?? ((path) => void reveal(path))} />;
}

/**
 * The global is looked up on the click, not when the module loads.
 */
const reveal = (path: string) =>
  (globalThis as unknown as { qor: Pick<QorNamespace, 'workspace'> }).qor.workspace.reveal(path);
