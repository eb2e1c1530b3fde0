/*
 * Draws the tabs of a side panel as an ARIA tab list, with mark, title and buttons for each. The
 * strip keeps no state about tabs: selecting, pinning, closing and moving go out through the
 * callbacks, and the new tabs come back as props. Among the tab buttons, the Tab key reaches only
 * the active one, or the first while `activeTabId` is null; `moveByKey` moves the focus between
 * the rest. Titles and marks also draw on window services for pages and terminals, which the rows
 * subscribe to themselves.
 */
import {
  type DragEvent,
  type KeyboardEvent,
  type ReactNode,
  use,
  useEffect,
  useRef,
  useSyncExternalStore,
} from 'react';
import type { SideChatOfPane } from '../../chat/state/chat-group-state.ts';
import type { SubAgentSpawn } from '../../chat/state/agent-events.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { dragTab } from '../../shell/panes/pane-drag.ts';
import { useWindowService, WindowServicesContext } from '../../shell/window-services.ts';
import { noPageTitles } from '../../sidebar/neighbours.ts';
import { TerminalReviewBadge } from '../../terminal-review/terminal-review-badge.tsx';
import { AgentStatusMark } from '../frame/agent-status-mark.tsx';
import type { PreviewTarget } from '../previews/preview-target.ts';
import { spawnStatusKey } from '../sub-agents/sub-agent-viewer.tsx';
import { isMovable, SIDE_TAB_KINDS, type SideTab } from './side-tab.ts';
import { type PageFacts, sideTabTitle } from './side-tab-title.ts';
import { useOptionalPages } from './use-optional-pages.ts';

export interface SideTabStripProps {
  /** The pane whose panel it is. */
  paneId: string;
  tabs: readonly SideTab[];
  activeTabId: string | null;
  targetById: ReadonlyMap<string, PreviewTarget>;
  spawns: readonly SubAgentSpawn[];
  sideChat: SideChatOfPane | null;
  sideChatWorks: boolean;
  onSelect: (tabId: string) => void;
  onPin: (tabId: string) => void;
  onClose: (tabId: string) => void;
  onMoveToMain: (tabId: string) => void;
}

export function SideTabStrip(props: SideTabStripProps) {
  const { tabs, activeTabId } = props;
  const { t } = useI18n();
  const strip = useRef<HTMLDivElement>(null);
  // Brings a newly active tab into view. The parent of the tab button is scrolled to, so that the
  // pin, move and close buttons beside it are included; `nearest` leaves the strip alone sideways
  // when the tab is already visible.
  useEffect(() => {
    strip.current?.querySelector('[aria-selected="true"]')?.parentElement?.scrollIntoView({ inline: 'nearest' });
  }, [activeTabId]);
  return (
    <div
      ref={strip}
      role="tablist"
      aria-label={t('chatPreviewRail.tabs')}
      onKeyDown={moveByKey}
      className="flex min-w-0 flex-1 items-center gap-1 overflow-x-auto [scrollbar-width:none]"
    >
      {tabs.map((tab) => (
        <SideTabRow key={tab.id} {...props} tab={tab} isActive={tab.id === activeTabId} />
      ))}
    </div>
  );
}

/** The arrows go from tab to tab; Enter or the space bar then opens one. */
function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  // Keys pressed on the buttons beside a tab bubble up here too. Their index is -1, and they are
  // left alone; otherwise the right arrow on a close button would jump to the first tab.
  const at = tabs.indexOf(event.target as HTMLElement);
  // There is no wrapping: with three tabs, the left arrow on the first gives -1 and the right
  // arrow on the last gives 3, and neither index has a tab.
  const steps: Record<string, number> = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: tabs.length - 1 };
  const next = at === -1 ? undefined : tabs[steps[event.key] ?? -1];
  // Other keys end here as well, before `preventDefault`, so Enter and the space bar keep the
  // browser's own click on the focused button.
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function SideTabRow(props: SideTabStripProps & { tab: SideTab; isActive: boolean }) {
  // A double click first sends its single clicks, so `onSelect` runs before `onPin`.
  const { tab, isActive, tabs, paneId, targetById, spawns, onSelect, onPin, onClose, onMoveToMain } = props;
  const { id, kind, mode, content, agentSessionId } = tab;
  const { t } = useI18n();
  const movable = isMovable(kind);
  // A number is wanted only when several tabs of one kind have no content to be named after. The
  // tab counts itself, so two such terminals are both numbered and a single one is not.
  const numbered = !content && tabs.filter((other) => other.kind === kind && !other.content).length > 1;
  // The check of `agentSessionId` comes first because a spawn may not have a child session yet:
  // undefined would equal undefined and give an ordinary tab the title of that spawn.
  const spawn = agentSessionId && spawns.find(({ childSessionId }) => childSessionId === agentSessionId);
  const ownTitle = sideTabTitle(tab, targetById, t, numbered, usePageFacts(id));
  // For a sub-agent's tab the spawn's title and status stand before the tab's own title. The
  // joined text is also the tooltip, where it can be read when the label is cut off.
  const title = spawn ? [spawn.title, t(spawnStatusKey(spawn.status)), ownTitle].join(' · ') : ownTitle;
  // The dragged data names the tab, its kind and the pane whose side panel it leaves.
  const drag = (event: DragEvent) => {
    if (movable) dragTab(event.dataTransfer, { tabId: id, kind, from: { side: paneId } });
  };
  return (
    <div
      data-tab-id={id}
      data-tab-mode={mode}
      draggable={movable}
      onDragStart={drag}
      className={cn(
        'group/tab flex h-7 max-w-52 shrink-0 items-center rounded-control pr-0.5 text-ui',
        isActive ? 'bg-accent text-foreground' : 'text-muted-foreground hover:bg-accent/60',
      )}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive || (props.activeTabId === null && tabs[0] === tab) ? 0 : -1}
        data-testid={content ? 'chat-side-panel-tab' : `chat-side-panel-tab-${kind}`}
        title={title}
        onClick={() => onSelect(id)}
        onDoubleClick={() => onPin(id)}
        className="focus-inside flex h-full min-w-0 items-center gap-1.5 rounded-control px-2"
      >
        <TabMark {...props} />
        <span className={cn('truncate', mode === 'ephemeral' && 'italic')}>{title}</span>
      </button>
      {kind === 'terminal' && <TerminalMarks tabId={id} onOpen={() => onSelect(id)} />}
      {/* The buttons of other tabs would take the room of their names. */}
      <span className={cn('shrink-0 items-center', isActive ? 'flex' : 'hidden group-focus-within/tab:flex')}>
        {mode === 'ephemeral' && (
          <TabButton
            icon="pin"
            label={t('chatPreviewRail.pinTab')}
            testId="chat-side-panel-pin-tab"
            onClick={() => onPin(id)}
          />
        )}
        {movable && (
          <TabButton
            icon="maximize"
            label={t('mainPanels.moveToMain')}
            testId="chat-side-panel-move-to-main"
            onClick={() => onMoveToMain(id)}
          />
        )}
        <TabButton
          icon="close"
          label={t('chatPreviewRail.closeTab')}
          testId="chat-side-panel-close-tab"
          onClick={() => onClose(id)}
        />
      </span>
    </div>
  );
}

function usePageFacts(tabId: string): PageFacts {
  const { pageTitles = noPageTitles } = use(WindowServicesContext);
  const page = useSyncExternalStore(pageTitles.subscribe, pageTitles.getSnapshot).get(tabId);
  // Either field may be undefined: the title when no page is known for the tab, the address also
  // when the window has no pages.
  return { title: page?.title, url: useOptionalPages()?.currentUrl(tabId) };
}

function TabMark({ tab, isActive, sideChat, sideChatWorks }: SideTabStripProps & { tab: SideTab; isActive: boolean }) {
  const { t } = useI18n();
  const { kind, content, agentSessionId, agentRequestId } = tab;
  const icon = <Icon name={SIDE_TAB_KINDS[kind].icon} className="size-3.5!" />;
  // The side chat itself is handled before the agent marks, since its icon shows work and waiting
  // questions. A `side-chat` tab with content goes on to the checks below.
  if (kind === 'side-chat' && !content) {
    // Open questions are marked only while another tab is in front; once the side chat is active
    // the badge goes away, even if they are still unanswered.
    const waits = !isActive && (sideChat?.askQuestions.length ?? 0) > 0;
    return (
      <AgentStatusMark
        mark={icon}
        working={sideChatWorks}
        badge={waits ? 'waiting' : null}
        testId="chat-side-panel-tab-side-chat-status"
        workingTestId="chat-side-panel-tab-side-chat-working"
        badgeTestId="chat-side-panel-tab-side-chat-pending-answer"
      />
    );
  }
  // Either id is enough to count as controlled by an agent, and the agent icon then replaces that
  // of the kind.
  if (!agentSessionId && !agentRequestId) return icon;
  return (
    <span
      role="img"
      aria-label={t('agentBrowser.controlling')}
      title={t('agentBrowser.controlling')}
      data-testid="chat-side-panel-tab-agent-controlled"
      className="flex text-agent"
    >
      <Icon name="agent" className="size-3.5!" />
    </span>
  );
}

/**
 * Stands beside the tab button, not inside it, so a click here does not select the tab by itself;
 * `onOpen` lets the review badge do that.
 */
function TerminalMarks({ tabId, onOpen }: { tabId: string; onOpen: () => void }) {
  const { t } = useI18n();
  const terminals = useWindowService('terminalTabs');
  // One snapshot covers the terminals of the window, so each row picks out its own by tab id.
  const { attention } = useSyncExternalStore(terminals.subscribe, terminals.getSnapshot);
  const label = t('chatPreviewRail.terminalAttention');
  return (
    <>
      {attention.has(tabId) && (
        <span
          role="img"
          aria-label={label}
          title={label}
          data-testid="chat-side-panel-tab-terminal-attention"
          className="mx-1 size-2 shrink-0 rounded-full bg-warning"
        />
      )}
      <TerminalReviewBadge tabId={tabId} onOpen={onOpen} />
    </>
  );
}

interface TabButtonProps {
  icon: IconName;
  label: string;
  testId: string;
  onClick: () => void;
}

/**
 * The label is given twice, as accessible name and as tooltip, because only the icon is visible.
 */
function TabButton({ icon, label, testId, onClick }: TabButtonProps): ReactNode {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      data-testid={testId}
      onClick={onClick}
      className="focus-inside flex size-6 items-center justify-center rounded-control text-muted-foreground hover:text-foreground"
    >
      <Icon name={icon} className="size-3.5!" />
    </button>
  );
}
