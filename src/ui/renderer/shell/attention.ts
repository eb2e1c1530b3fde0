// Which conversations and panes need the user, from everything in the window that asks something.

interface Question {
  sessionId: string;
}

export interface AttentionTile {
  chatGroupId: string;
  sessionId: string;
  paneHidden: boolean;
  askQuestions: readonly Question[];
  childSessionIds: readonly string[];
  /**
   * `shown` can be true while the pane itself is hidden, so a side chat is visible only if both
   * agree.
   */
  sideChat: { sessionId: string; shown: boolean; askQuestions: readonly Question[] } | null;
}

export interface AttentionSources<Approval extends { sessionId?: string }> {
  sessions: readonly { id: string; family: string; originSessionId?: string | undefined }[];
  tiles: readonly AttentionTile[];
  approvals: readonly Approval[];
  /**
   * Asked last, when no tile and no session row knows the id. A yes keeps the approval out of
   * `unattributed` and marks nothing.
   */
  isClaimed: (sessionId: string) => boolean;
  overlayCards: readonly { originSessionId?: string }[];
}

export interface AttentionAttribution<Approval = unknown> {
  sessionIds: ReadonlySet<string>;
  /** Panes that are not on screen and hold something that needs the user. */
  hiddenPaneIds: ReadonlySet<string>;
  /** Side chats whose need cannot be seen where they are. */
  sideChatSessionIds: ReadonlySet<string>;
  /** Requests of no conversation that is known. */
  unattributed: readonly Approval[];
}

const belongsTo = (id: string, tile: AttentionTile) => tile.sessionId === id || tile.childSessionIds.includes(id);

/**
 * Approvals come from anywhere and may stay unattributed. Questions hang on a tile and so have a
 * conversation to mark. Cards mark something just when their conversation is not on screen.
 */
export function attributeAttention<Approval extends { sessionId?: string }>(
  sources: AttentionSources<Approval>,
): AttentionAttribution<Approval> {
  const { sessions, tiles, approvals, isClaimed, overlayCards } = sources;
  const sessionIds = new Set<string>();
  const hiddenPaneIds = new Set<string>();
  const sideChatSessionIds = new Set<string>();
  const unattributed: Approval[] = [];

  const markPane = (tile: AttentionTile) => {
    if (tile.paneHidden) hiddenPaneIds.add(tile.chatGroupId);
  };
  const markSideChat = (id: string, tile: AttentionTile | undefined, visible: boolean) => {
    sessionIds.add(id);
    // The origin in the session list wins over the conversation of the tile. If there is neither,
    // the side chat alone is marked.
    const origin = sessions.find((row) => row.id === id)?.originSessionId ?? tile?.sessionId;
    if (origin) sessionIds.add(origin);
    if (visible) return;
    sideChatSessionIds.add(id);
    if (tile) markPane(tile);
  };
  /** Answers whether anybody here knows the conversation. */
  const attribute = (id: string): boolean => {
    // Side chats are looked up first, since they need their own mark besides that of the
    // conversation they belong to.
    const host = tiles.find(({ sideChat }) => sideChat?.sessionId === id);
    if (host) {
      markSideChat(id, host, host.sideChat!.shown && !host.paneHidden);
      return true;
    }
    const tile = tiles.find((other) => belongsTo(id, other));
    if (tile) {
      sessionIds.add(tile.sessionId);
      markPane(tile);
      return true;
    }
    // No pane holds the conversation here, so a side chat counts as not visible.
    const row = sessions.find((other) => other.id === id);
    if (row?.family === 'side-chat') markSideChat(id, undefined, false);
    else if (row) sessionIds.add(id);
    return row !== undefined || isClaimed(id);
  };

  for (const approval of approvals) {
    if (!approval.sessionId || !attribute(approval.sessionId)) unattributed.push(approval);
  }
  for (const tile of tiles) {
    for (const { sessionId } of tile.askQuestions) {
      // In a tile of 'a' with the sub-agent 'child', a question of 'child' marks 'a', while one of
      // 'other' marks 'other'. Either marks the pane if it is hidden.
      sessionIds.add(belongsTo(sessionId, tile) ? tile.sessionId : sessionId);
      markPane(tile);
    }
    const { sideChat } = tile;
    if (sideChat?.askQuestions.length) markSideChat(sideChat.sessionId, tile, sideChat.shown && !tile.paneHidden);
  }
  // A card in a hidden pane marks conversation and pane, one that is merely listed marks the
  // conversation, and one on screen or unknown marks nothing.
  for (const { originSessionId: id } of overlayCards) {
    if (!id) continue;
    const tile = tiles.find(({ sessionId }) => sessionId === id);
    if (tile?.paneHidden) {
      sessionIds.add(id);
      hiddenPaneIds.add(tile.chatGroupId);
    } else if (!tile && sessions.some((row) => row.id === id)) {
      sessionIds.add(id);
    }
  }
  return { sessionIds, hiddenPaneIds, sideChatSessionIds, unattributed };
}
