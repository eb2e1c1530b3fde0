import type { AttentionTile } from './attention.ts';

// What the frame of the window asks of the chats in its panes.
export interface ProjectOfChat {
  projectRoot?: string;
  projectName?: string;
}

export interface ChatOfPane {
  currentSessionId: string;
  currentSessionProject: ProjectOfChat;
  loadSession(sessionId: string): Promise<boolean>;
  startNewChat(project?: ProjectOfChat): Promise<boolean>;
}

export interface ChatGroups {
  read(chatGroupId: string): ChatOfPane | null;
  subscribe: (chatGroupId: string, listener: () => void) => () => void;
  readTiles: () => readonly (AttentionTile & { streaming: boolean })[];
  subscribeTiles: (listener: () => void) => () => void;
}

/** The chat of a pane, once it is there: that of a new pane starts a moment after the pane. */
export function chatOf(groups: Pick<ChatGroups, 'read' | 'subscribe'>, chatGroupId: string): Promise<ChatOfPane> {
  return new Promise((resolve) => {
    const stop = groups.subscribe(chatGroupId, () => settle());
    const settle = () => {
      const chat = groups.read(chatGroupId);
      if (!chat) return;
      stop();
      resolve(chat);
    };
    settle();
  });
}
