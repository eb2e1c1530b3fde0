import { use, useSyncExternalStore } from 'react';
import { WindowServicesContext } from '../../../shell/window-services.ts';
import type { SideChatOfPane } from '../../state/chat-group-state.ts';
import type { PreviewTarget } from '../../transcript/changes/turn-changes.ts';

export interface SidePanelContent {
  source: string;
  targetId?: string;
}

export interface SidePanelState {
  /** The user has hidden it. */
  readonly panelHidden: boolean;
  /** It is on screen now. */
  readonly panelVisible: boolean;
  readonly tabs: readonly { id: string; content?: SidePanelContent }[];
  readonly activeTabId: string | null;
  /** What can be shown beside this conversation. */
  readonly targets: readonly PreviewTarget[];
  readonly sideChat?: SideChatOfPane | null;
}

/** What the panel beside a chat offers to the rest of the pane. */
export interface SidePanelOfPane {
  subscribe: (listener: () => void) => () => void;
  getSnapshot: () => SidePanelState;
  addTarget: (sessionId: string, target: PreviewTarget) => void;
  openInEphemeral: (content: { source: 'preview'; targetId: string }) => void;
  openPanel: () => void;
  /** Shows what the agent changed in a file. */
  openReview?: (path: string) => void;
}

/** The panels by chat group. A window without them shows no document beside a chat, and says so to the agent. */
export interface SidePanels {
  subscribe: (listener: () => void) => () => void;
  get: (chatGroupId: string) => SidePanelOfPane | undefined;
}

const silent = () => () => {};

export function useSidePanel(chatGroupId: string): SidePanelOfPane | undefined {
  const { sidePanels } = use(WindowServicesContext) as { sidePanels?: SidePanels };
  return useSyncExternalStore(sidePanels?.subscribe ?? silent, () => sidePanels?.get(chatGroupId));
}

export const useSideChatOf = (panel: SidePanelOfPane | undefined): SideChatOfPane | null =>
  useSyncExternalStore(panel?.subscribe ?? silent, () => panel?.getSnapshot().sideChat ?? null);

/** Shows beside the chat what was chosen in its text. */
export function showTarget(panel: SidePanelOfPane, sessionId: string, target: PreviewTarget): void {
  panel.addTarget(sessionId, target);
  panel.openInEphemeral({ source: 'preview', targetId: target.id });
  panel.openPanel();
}
