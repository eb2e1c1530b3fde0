/*
 * Draws the panel beside a chat and picks what its active tab shows. Tabs, active id and given
 * targets come from the SidePanelStore, tool groups from the chat; the body derives pages and
 * targets from them and looks them up by id when a preview tab is drawn. The side chat is mounted
 * apart from the body, so it stays mounted while another tab is shown. With no active tab a
 * launcher appears, whose items open as tabs through the same store.
 */
import { type ReactNode, useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import type { SidePanelSlotProps } from '../chat/slots.ts';
import { buildToolActivityDigest } from '../chat/pane/activity/tool-activity-digest.ts';
import { useChatValue } from '../chat/state/use-chat-state.ts';
import { usePresence } from '../hooks/use-presence.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { ErrorBoundary } from '../kit/error-boundary.tsx';
import { Icon } from '../kit/icon.tsx';
import { usePane } from '../shell/panes/pane-context.ts';
import { useWindowService } from '../shell/window-services.ts';
import { PtyTerminalView } from '../terminal/pty-terminal-view.tsx';
import { SidePanelTerminalTab } from '../terminal-review/side-panel-terminal-tab.tsx';
import { validateExternalUrl } from '../../../shared/external-url.ts';
import { ToolActivityTab } from './activity/tool-activity-tab.tsx';
import { FileWorkspace } from './files/file-workspace.tsx';
import { ResizableSidePanel, useSidePanelSize } from './frame/resizable-side-panel.tsx';
import { type PreviewTarget, targetOfPane, type UrlTarget } from './previews/preview-target.ts';
import { PreviewTargetsPanel } from './previews/preview-targets-panel.tsx';
import { targetsOfEntries, visitedPages } from './previews/targets-of-entries.ts';
import { VisitedPagesPanel } from './previews/visited-pages-panel.tsx';
import { TurnReviewTab } from './review/turn-review-tab.tsx';
import { useSideChatRuntime } from './side-chat/side-chat-runtimes.ts';
import { SideChatTab } from './side-chat/side-chat-tab.tsx';
import { SidePanelPage } from './side-panel-page.tsx';
import type { SidePanelStore } from './side-panel-store.ts';
import { SubAgentViewer } from './sub-agents/sub-agent-viewer.tsx';
import { AddTabMenu } from './tabs/add-tab-menu.tsx';
import type { SideTab, SideTabContent } from './tabs/side-tab.ts';
import { SidePanelLauncher } from './tabs/side-panel-launcher.tsx';
import { SideTabContentView } from './tabs/side-tab-content-view.tsx';
import { SideTabStrip } from './tabs/side-tab-strip.tsx';
import { useToolGroups } from './use-tool-groups.ts';

interface ChatPreviewRailProps extends SidePanelSlotProps {
  panel: SidePanelStore;
}

/**
 * The kind alone does not decide: a tab of this kind that carries content is not treated as the
 * side chat, so PanelBody still renders a tabpanel for it.
 */
const isSideChat = ({ kind, content }: SideTab): boolean => kind === 'side-chat' && !content;

/** The panel beside a chat: previews, files, sub-agents and whatever else the user wants to see while they talk. */
export function ChatPreviewRail(props: ChatPreviewRailProps) {
  const { chatGroupId, open, panel } = props;
  const { t } = useI18n();
  const size = useSidePanelSize();
  const motion = usePresence(open);
  const { tabs, activeTabId } = useSyncExternalStore(panel.subscribe, panel.getSnapshot);
  // Takes the first match, so at most one SideChatTab is mounted however many tabs there are.
  const sideChatTab = tabs.find(isSideChat);
  // Both must hold, so the panel counts as hidden from the very render in which open turns false,
  // whatever the presence hook still reports.
  const isVisible = open && motion.expanded;
  // The cleanup runs before each rerun as well as on unmount. When panel is swapped for another
  // store, the old one is therefore left marked as not visible.
  useEffect(() => {
    panel.noteVisible(isVisible);
    return () => panel.noteVisible(false);
  }, [panel, isVisible]);
  return (
    <ResizableSidePanel
      size={size}
      open={open}
      motion={motion}
      label={t('chatView.sidePanel')}
      frameId={`side-panel-${chatGroupId}`}
      frameTestId="chat-side-panel"
      testId="chat-preview-rail"
      splitterTestId="chat-side-panel-splitter"
    >
      {motion.present && <PanelBody {...props} visible={isVisible} />}
      {sideChatTab && (
        <SideChatTab {...{ chatGroupId, panel }} shown={motion.present && sideChatTab.id === activeTabId} />
      )}
    </ResizableSidePanel>
  );
}

/**
 * Mounted only while motion.present holds, so state kept in here or in its tab components is lost
 * once the panel has gone. What must outlive that belongs in the store or beside this component,
 * where the side chat stands.
 */
function PanelBody({ chatGroupId, pane, panel, visible }: ChatPreviewRailProps & { visible: boolean }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { moves } = useWindowService('surfaceCommands');
  const { chat, sessions } = pane;
  const { currentSessionId: sessionId, currentSessionProject } = useSyncExternalStore(
    sessions.subscribe,
    sessions.getSnapshot,
  );
  const {
    tabs,
    activeTabId,
    targets: given,
    sideChat,
    reviewPath,
  } = useSyncExternalStore(panel.subscribe, panel.getSnapshot);
  const spawns = useChatValue(chat, (state) => state.subAgentSpawns);
  const sideChatRuntime = useSideChatRuntime(panel);
  // The snapshot is just the boolean, so changes of the runtime that leave isStreaming as it was
  // cause no render here.
  const sideChatWorks = useSyncExternalStore(sideChatRuntime.subscribe, () => sideChatRuntime.read().isStreaming);
  const groups = useToolGroups(chat);
  const { projectRoot } = currentSessionProject;
  const pages = useMemo(() => visitedPages(groups), [groups]);
  // Given targets are resolved against the project root and come first, then those found in the
  // tool groups. The order matters to the launcher, whose find takes the first file or diff with a
  // matching path.
  const targets = useMemo(
    () => [...given.map((target) => targetOfPane(target, projectRoot)), ...targetsOfEntries(groups, projectRoot)],
    [given, groups, projectRoot],
  );
  // A Map keeps the last value for a repeated key. Where a page and a target share an id the
  // target wins, and a target from the tool groups replaces a given one with the same id.
  const targetById = useMemo(
    () => new Map([...pages, ...targets].map((target) => [target.id, target] as const)),
    [pages, targets],
  );
  const open = (kind: SideTab['kind']) => panel.openKind(kind, projectRoot);
  // Undefined when activeTabId matches no tab, which contentOf answers with the launcher.
  const active = tabs.find(({ id }) => id === activeTabId);
  return (
    <>
      <header className="flex h-9 shrink-0 items-center gap-1 border-b border-border-subtle px-1.5">
        <SideTabStrip
          paneId={chatGroupId}
          {...{ tabs, activeTabId, targetById, spawns, sideChat, sideChatWorks }}
          onSelect={panel.select}
          onPin={panel.pin}
          onClose={panel.close}
          onMoveToMain={(tabId) => moves.tabToMain(chatGroupId, tabId)}
        />
        <AddTabMenu onOpen={open} />
        <Button
          variant="ghost"
          className="size-7! px-0! text-muted-foreground hover:text-foreground"
          data-testid="chat-side-panel-close"
          aria-label={t('chatPreviewRail.closePanel')}
          title={t('chatPreviewRail.closePanel')}
          onClick={panel.closePanel}
        >
          <Icon name="panelRight" />
        </Button>
      </header>
      {!(active && isSideChat(active)) && (
        <div role="tabpanel" aria-label={t('chatPreviewRail.content')} className="flex min-h-0 flex-1 flex-col">
          <ErrorBoundary key={active?.id} boundaryName="side-panel" onReset={() => {}}>
            {contentOf(active)}
          </ErrorBoundary>
        </div>
      )}
    </>
  );

  // Preview content goes before the tab's kind, and only without it does the switch decide. This
  // is a plain function called during render, and not on every render, so it must not call hooks;
  // parts that need them, such as ActivityTab and Targets, are components of their own.
  function contentOf(tab: SideTab | undefined): ReactNode {
    if (!tab) return <Launcher {...{ panel, targets, pages, groups }} onOpen={open} />;
    if (tab.content?.source === 'preview') {
      // An id that is no longer among the pages and targets gives undefined, which is passed on as
      // it is.
      const target = targetById.get(tab.content.targetId);
      return <SideTabContentView key={tab.id} {...{ api, sessionId, target }} tabId={tab.id} />;
    }
    // Null covers both no side chat and one that has no session id yet.
    const sideChatSessionId = sideChat?.sessionId ?? null;
    switch (tab.kind) {
      case 'review':
        return <TurnReviewTab {...{ pane, groups }} selectedPath={reviewPath} onSelect={panel.selectChange} />;
      case 'file':
        return <FileWorkspace {...{ pane, groups }} />;
      case 'subagent':
        return (
          <SubAgentViewer
            {...{ api, visible, sideChatSessionId }}
            parentSessionId={sessionId}
            subAgentSpawns={spawns}
          />
        );
      case 'preview':
        return <Targets {...{ sessionId, targets }} />;
      case 'activity':
        return <ActivityTab groups={groups} />;
      case 'terminal':
        return <TerminalTab key={tab.id} tab={tab} {...{ panel, visible }} projectRoot={projectRoot ?? null} />;
      case 'browser':
        return <SidePanelPage key={tab.id} {...{ tab, panel, chatGroupId, visible }} />;
      case 'side-chat': // stands beside, and stays there while another tab is shown
        return null;
    }
  }
}

type Groups = ReturnType<typeof useToolGroups>;

/**
 * Being a component of its own, it builds the digest only while this tab is shown, and again when
 * groups changes.
 */
function ActivityTab({ groups }: { groups: Groups }) {
  const activity = useMemo(() => buildToolActivityDigest(groups), [groups]);
  return <ToolActivityTab activity={activity} />;
}

interface LauncherProps {
  panel: SidePanelStore;
  targets: readonly PreviewTarget[];
  pages: readonly UrlTarget[];
  groups: Groups;
  onOpen: (kind: SideTab['kind']) => void;
}

/**
 * Stands in when no tab is active. SidePanelLauncher hands back a place as plain text; contentFor
 * turns it into tab content, which then opens either in the ephemeral tab or pinned.
 */
function Launcher({ panel, targets, pages, groups, onOpen }: LauncherProps) {
  const api = useWindowService('api');
  const activity = useMemo(() => buildToolActivityDigest(groups), [groups]);
  // Finds a place among what is already known and gives undefined when nothing matches, in which
  // case the callers open nothing. A web place must equal a page's url exactly; any other is
  // compared with the paths of file and diff targets. '/p/a.ts' with isWeb false thus gives a
  // preview of the first target with that path.
  const contentFor = (place: string, isWeb: boolean) => {
    const target = isWeb
      ? pages.find(({ url }) => url === place)
      : targets.find((other) => (other.kind === 'file' || other.kind === 'diff') && other.path === place);
    // Web targets go through pageOf, because the address has to be checked before a browser tab
    // may get it.
    if (target?.kind === 'url') return pageOf(target);
    return target && ({ source: 'preview', targetId: target.id } as const);
  };
  return (
    <SidePanelLauncher
      onOpen={onOpen}
      activity={activity}
      visitedSites={
        pages.length > 0 && (
          <VisitedPagesPanel api={api} targets={pages} onOpen={(target) => panel.openInEphemeral(pageOf(target))} />
        )
      }
      onOpenActivityTab={() => onOpen('activity')}
      onOpenItem={(place, isWeb) => {
        const content = contentFor(place, isWeb);
        if (content) panel.openInEphemeral(content);
      }}
      onOpenItemPinned={(place, isWeb) => {
        const content = contentFor(place, isWeb);
        if (content) panel.openPinned(content);
      }}
      onOpenItemInSystemApp={(url) => {
        // The call can fail after the handler has returned, so the rejection is caught here and
        // would otherwise go unhandled.
        api.openExternalUrl(url).catch((error: unknown) => console.warn('[side-panel] not opened:', error));
      }}
    />
  );
}

/** An address that no tab may open is shown as what it is. */
function pageOf({ id, url }: UrlTarget): SideTabContent {
  // The browser tab gets checked.url, the validator's own result, and not the url that was passed
  // in. The other branch hands on just the id, which PanelBody resolves through targetById.
  const checked = validateExternalUrl(url);
  return checked.ok ? { source: 'browser', url: checked.url } : { source: 'preview', targetId: id };
}

/**
 * The selection is local state and not part of the store, so it starts empty each time this tab is
 * mounted again.
 */
function Targets({ sessionId, targets }: { sessionId: string; targets: readonly PreviewTarget[] }) {
  const api = useWindowService('api');
  const [selectedId, onSelect] = useState<string>();
  return <PreviewTargetsPanel {...{ api, sessionId, targets, selectedId, onSelect }} />;
}

interface TerminalTabProps {
  tab: SideTab;
  panel: SidePanelStore;
  visible: boolean;
  projectRoot: string | null;
}

/**
 * A tab without a cwd gets null here, and the view then receives the project root as its cwd; with
 * neither, null is passed on. showChanges is local and starts as false on each mount.
 */
function TerminalTab({ tab: { id: tabId, ordinal, cwd = null }, panel, visible, projectRoot }: TerminalTabProps) {
  const { t } = useI18n();
  // Passed on only together with visible, so a terminal in a hidden panel is not told that it has
  // the focus.
  const { focused } = usePane();
  const [showChanges, onShowChanges] = useState(false);
  return (
    <div className="relative min-h-0 flex-1">
      <SidePanelTerminalTab {...{ tabId, visible, showChanges, onShowChanges }}>
        {(purpose) => (
          <PtyTerminalView
            {...{ tabId, purpose, projectRoot }}
            label={`${t('sidebar.view.terminal')} ${ordinal}`}
            cwd={cwd ?? projectRoot}
            focused={focused && visible}
            onClose={() => panel.close(tabId)}
          />
        )}
      </SidePanelTerminalTab>
    </div>
  );
}
