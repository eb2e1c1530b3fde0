import type { SidePanelContent } from '../../chat/pane/documents/side-panel-of-pane.ts';
import type { IconName } from '../../kit/icon.tsx';

// What the panel beside a chat can hold. Terminals and pages also move to the main area; of the others a panel has one each.
export const SIDE_TAB_KINDS = {
  review: { icon: 'diff', labelKey: 'chatPreviewRail.tab.review' },
  browser: { icon: 'globe', labelKey: 'chatPreviewRail.tab.browser' },
  file: { icon: 'folder', labelKey: 'chatPreviewRail.tab.file' },
  subagent: { icon: 'agents', labelKey: 'chatPreviewRail.tab.subagent' },
  'side-chat': { icon: 'message', labelKey: 'chatPreviewRail.sideChat.label' },
  preview: { icon: 'layers', labelKey: 'chatPreviewRail.tab.preview' },
  activity: { icon: 'tool', labelKey: 'chatPreviewRail.tab.activity' },
  terminal: { icon: 'terminal', labelKey: 'sidebar.view.terminal' },
} as const satisfies Record<string, { icon: IconName; labelKey: string }>;

export type SideTabKind = keyof typeof SIDE_TAB_KINDS;
export type MovableKind = 'terminal' | 'browser';

export type SideTabContent = SidePanelContent &
  ({ source: 'preview'; targetId: string } | { source: 'browser'; url: string });

export interface SideTab {
  id: string;
  kind: SideTabKind;
  /** The next thing that is looked at takes the place of an ephemeral one. */
  mode: 'ephemeral' | 'pinned';
  content?: SideTabContent;
  /** Its number among the tabs of its kind. */
  ordinal: number;
  /** Where a terminal was opened. */
  cwd?: string | null;
  /** The conversation of the sub-agent that it belongs to. */
  agentSessionId?: string;
  agentRequestId?: string;
}

export const isMovable = (kind: SideTabKind): kind is MovableKind => kind === 'terminal' || kind === 'browser';
