/*
 * Draws the work panel of one terminal or page through a portal into the panel element of its
 * pane. The open flag, the chosen tab and the chat runtime come from the paneChats entry of the
 * tab id, and clicks go back there through update, which renders the panel again. The chat stays
 * mounted while the changes are in front, whereas the changes view exists only while its tab is
 * chosen.
 */
import { type ReactNode, useState, useSyncExternalStore } from 'react';
import { createPortal } from 'react-dom';
import { type SideChatTarget, SideChatTargetChip } from '../../chat/pane/notices/side-chat-target-chip.tsx';
import { SideChat } from '../../chat/state/side-chat.tsx';
import { usePresence } from '../../hooks/use-presence.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { usePane } from '../../shell/panes/pane-context.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { TerminalChangesView } from '../../terminal-review/terminal-changes-view.tsx';
import { ResizableSidePanel, useSidePanelSize } from '../frame/resizable-side-panel.tsx';
import { SideChatApprovals } from '../side-chat/side-chat-approvals.tsx';
import { usePaneChat, type WorkPanelTab } from './pane-chats.ts';

export interface PaneSurfaceDescriptor extends SideChatTarget {
  kind: 'terminal' | 'browser';
}

export interface PaneWorkPanelProps {
  surface: PaneSurfaceDescriptor;
  /** How many files changed; null for what changes none. */
  changesTab: number | null;
}

/** The panel beside a page or a terminal: a chat about it, and the files that its commands used. */
export function PaneWorkPanel({ surface, changesTab }: PaneWorkPanelProps) {
  const { t } = useI18n();
  const { paneId, panel } = usePane();
  const { tabId } = surface;
  const { update } = useWindowService('paneChats');
  const chat = usePaneChat(tabId);
  const { open } = chat;
  // Only the tab is merged into the entry; the open flag and the runtime stay as they are.
  const onTab = (next: WorkPanelTab) => update(tabId, { tab: next });
  const size = useSidePanelSize();
  const motion = usePresence(open);
  // Presence decides here and not the open flag, so the panel can still be drawn with open false
  // while it leaves. The return has to come after the hooks above, because React needs the same
  // hooks in the same order at each render.
  if (!panel || !motion.present) return null;

  // With changesTab null a stored 'changes' is passed over and the chat is shown, but the stored
  // choice is kept. A count of 0 is not null: the second tab is then there and reads 0.
  const tab = changesTab === null ? 'chat' : chat.tab;
  const closeLabel = t('chatPreviewRail.close');
  return createPortal(
    <ResizableSidePanel
      size={size}
      open={open}
      motion={motion}
      label={t('mainPanels.workPanel', { name: surface.name })}
      frameTestId="pane-work-panel-motion"
      testId="pane-work-panel"
      splitterTestId="pane-work-panel-width-splitter"
      abovePages
    >
      <div data-testid="pane-chat" data-tab-id={tabId} className="flex min-h-0 flex-1 flex-col">
        <header
          data-testid="pane-work-panel-tab-strip"
          className="flex h-9 shrink-0 items-center gap-1 border-b border-border-subtle px-1.5"
        >
          <div role="tablist" aria-label={t('chatPreviewRail.tabsLabel')} className="flex min-w-0 flex-1 gap-1">
            <Tab name="chat" shown={tab} onTab={onTab}>
              {t('chatTab.title')}
            </Tab>
            {changesTab !== null && (
              <Tab name="changes" shown={tab} onTab={onTab}>
                {t('terminalFileReview.tab')} {changesTab}
              </Tab>
            )}
          </div>
          <Button
            variant="ghost"
            className="size-7! px-0! text-muted-foreground hover:text-foreground"
            data-testid="pane-work-panel-close"
            aria-label={closeLabel}
            title={closeLabel}
            onClick={() => update(tabId, { open: false })}
          >
            <Icon name="close" />
          </Button>
        </header>
        <div hidden={tab !== 'chat'} className="min-h-0 flex-1">
          <PaneChatView key={tabId} surface={surface} paneId={paneId} shown={open && tab === 'chat'} />
        </div>
        {tab === 'changes' && (
          <div className="min-h-0 flex-1">
            <TerminalChangesView tabId={tabId} visible={open} />
          </div>
        )}
      </div>
    </ResizableSidePanel>,
    panel,
  );
}

interface TabProps {
  name: WorkPanelTab;
  /**
   * The tab in front, not this one's own name; the two are compared for aria-selected.
   */
  shown: WorkPanelTab;
  onTab: (tab: WorkPanelTab) => void;
  children: ReactNode;
}

function Tab({ name, shown, onTab, children }: TabProps) {
  return (
    <button
      type="button"
      role="tab"
      aria-selected={name === shown}
      data-testid={`pane-work-panel-tab-${name}`}
      onClick={() => onTab(name)}
      className="focus-inside h-7 rounded-control px-2 text-ui text-muted-foreground hover:text-foreground aria-selected:bg-accent aria-selected:text-foreground"
    >
      {children}
    </button>
  );
}

/**
 * The caller keys this view by tab id, so another tab gets a new instance instead of inheriting
 * the state of the last one. It also stays mounted when hidden, which is why it is told whether it
 * is shown.
 */
function PaneChatView({ surface, paneId, shown }: { surface: PaneSurfaceDescriptor; paneId: string; shown: boolean }) {
  const api = useWindowService('api');
  const { refreshSessions } = useWindowService('sessionsList');
  const { kind, tabId } = surface;
  const { runtime } = usePaneChat(tabId);
  // The runtime is a store of its own: a session id can turn up while the paneChats entry remains
  // the same object. Until there is one, no approvals are drawn.
  const { sessionId } = useSyncExternalStore(runtime.subscribe, runtime.read);
  // Held in state so that SideChat gets the same object at every render. It cannot fall behind
  // tabId, since a new tab id mounts a new view.
  const [boundSurface] = useState({ kind, tabId });
  return (
    <SideChat
      {...{ api, runtime, boundSurface, shown }}
      chatGroupId={`pane:${paneId}`}
      targetChip={
        <>
          {shown && sessionId && <SideChatApprovals sessionId={sessionId} />}
          <SideChatTargetChip surface={surface} />
        </>
      }
      onSessionsChanged={() => void refreshSessions()}
    />
  );
}
