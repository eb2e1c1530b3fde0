/*
 * Shows the tools for the present page and, below them, one of five sections: bookmarks, history,
 * downloads, tabs and site permissions. What it lists comes from the shared workspace state; the
 * panel itself keeps just the chosen section and the last problem. Actions go the other way: a
 * component calls the api and hands the promise to ask, and the lists change when a newer state
 * arrives. Pages and tabs are opened outside, through onOpenUrl and the surface commands.
 */
import { type ReactNode, useState } from 'react';
import {
  BROWSER_SITE_DECISIONS,
  BROWSER_SITE_PERMISSIONS,
  type BrowserLibraryEntry,
  type BrowserSiteDecision,
  browserWorkspaceOrigin,
  type BrowserWorkspaceDownload,
  type BrowserWorkspaceState,
  type BrowserWorkspaceTab,
} from '../../../../shared/browser-workspace.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { formatBytes } from '../../kit/format-bytes.ts';
import { NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { formatRelativeTime } from '../../relative-time.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { hostOf } from '../../side-panel/tabs/side-tab-title.ts';
import { type BrowserWorkspaceApi, useBrowserControl, useBrowserWorkspaceState } from './browser-workspace-store.ts';
import { PageTools } from './page-tools.tsx';
import { TabPreviewCard } from './tab-preview-card.tsx';
import { useWorkspaceRequests, type WorkspaceRequests } from './workspace-requests.ts';

interface BrowserWorkspacePanelProps {
  api: BrowserWorkspaceApi;
  /**
   * The tab the panel belongs to: it picks the page for the tools and the site section, and the
   * card that is marked active.
   */
  tabId: string;
  onOpenUrl: (url: string) => void;
}

/**
 * The order here is the order of the buttons. The keys are also part of the test ids and the
 * translation keys, so renaming one means changing those as well. With satisfies the icon names
 * are checked while the keys stay literal for Section.
 */
const SECTIONS = {
  bookmarks: 'star',
  history: 'history',
  downloads: 'download',
  tabs: 'layers',
  site: 'shield',
} as const satisfies Record<string, IconName>;
type Section = keyof typeof SECTIONS;

/** What the browser knows and can do beyond the page itself. */
export function BrowserWorkspacePanel({ api, tabId, onOpenUrl }: BrowserWorkspacePanelProps) {
  const { t } = useI18n();
  const { state, failed } = useBrowserWorkspaceState();
  const [section, setSection] = useState<Section>('bookmarks');
  const [problemKey, ask] = useWorkspaceRequests();
  // Undefined until a state is there, and also when the state does not list this tab. The page
  // tools are then left out and the site section says that there is no site.
  const tab = state?.tabs.find((open) => open.tabId === tabId);
  const isCorrupt = state?.storageStatus === 'corrupt';
  // The problem of a request comes before that of the storage, which lasts longer and shows again
  // once the first is gone. Corrupt storage does not hide the lists.
  const problem = problemKey ?? (isCorrupt ? 'browserWorkspace.storageUnavailable' : undefined);
  // PageTools is keyed by the tab, so another tab starts with an empty search instead of the text
  // of the last one. A failed answer is told only while there is no state at all; an older state
  // stays on show without a word.
  return (
    <div
      data-testid="browser-workspace-panel"
      data-native-page-chrome="background"
      className="flex max-h-72 flex-col border-t border-border-subtle"
    >
      {state && tab && <PageTools key={tabId} {...{ api, tab, state, ask }} />}
      <div
        role="tablist"
        aria-label={t('agentBrowser.workspace')}
        className="flex shrink-0 gap-1 overflow-x-auto px-1.5 pb-1 [scrollbar-width:none]"
      >
        {Object.entries(SECTIONS).map(([name, icon]) => (
          <button
            key={name}
            type="button"
            role="tab"
            aria-selected={name === section}
            data-testid={`browser-workspace-${name}`}
            onClick={() => setSection(name as Section)}
            className="focus-inside flex h-7 shrink-0 items-center gap-1.5 rounded-control px-2 text-ui text-muted-foreground hover:text-foreground aria-selected:bg-accent aria-selected:text-foreground"
          >
            <Icon name={icon} className="hidden size-3.5! @xl:block" />
            {t(`browserWorkspace.section.${name}`)}
          </button>
        ))}
      </div>
      {(problem || (failed && !state)) && (
        <p role="alert" className="mx-1.5 mb-1 rounded-control border border-warning/25 bg-warning/8 px-2 py-1 text-ui">
          {t(problem ?? 'browserWorkspace.unavailable')}
        </p>
      )}
      <div role="tabpanel" className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-1.5">
        {state && contentOf(section, state)}
      </div>
    </div>
  );

  // A declaration, so that it can stand below the return that uses it. The state is passed in
  // because the check for undefined made there does not reach into this function. A new key in
  // SECTIONS needs a case here too; without it the section stays blank.
  function contentOf(shown: Section, current: BrowserWorkspaceState): ReactNode {
    switch (shown) {
      case 'bookmarks':
        // Removing a bookmark means setting it with bookmarked false. The row is not taken out
        // here: it goes when a state without it arrives.
        return (
          <Pages
            entries={current.bookmarks}
            empty={t('browserWorkspace.noBookmarks')}
            onOpen={onOpenUrl}
            onRemove={({ url, title }) => void ask(api.setBookmark({ url, title, bookmarked: false }))}
          />
        );
      case 'history':
        // Single entries have no button for removal, as onRemove is not given; the history is
        // cleared as a whole, and only when there is something in it.
        return (
          <>
            <Pages entries={current.history} empty={t('browserWorkspace.noHistory')} onOpen={onOpenUrl} showsTime />
            {current.history.length > 0 && (
              <Button variant="outline" size="sm" className="mt-1" onClick={() => void ask(api.clearHistory())}>
                {t('browserWorkspace.clearHistory')}
              </Button>
            )}
          </>
        );
      case 'downloads':
        return <Downloads downloads={current.downloads} />;
      case 'tabs':
        return <Tabs tabs={current.tabs} activeTabId={tabId} />;
      case 'site':
        return <SitePermissions {...{ api, ask, tab }} state={current} />;
    }
  }
}

interface PagesProps {
  /**
   * No url may occur twice, because it is the key of its row.
   */
  entries: readonly BrowserLibraryEntry[];
  empty: string;
  showsTime?: boolean;
  onOpen: (url: string) => void;
  /**
   * Without it the rows have no button for removal.
   */
  onRemove?: (entry: BrowserLibraryEntry) => void;
}

function Pages({ entries, empty, showsTime = false, onOpen, onRemove }: PagesProps) {
  const { t } = useI18n();
  if (entries.length === 0) return <Nothing>{empty}</Nothing>;
  // A page without a title is named by its host, which then stands in the row twice. The button
  // for removal lies beside the one that opens the page, since buttons must not be nested.
  return (
    <ul>
      {entries.map((entry) => (
        <li key={entry.url} className="group/row flex items-center rounded-control hover:bg-accent/60">
          <button
            type="button"
            title={entry.url}
            onClick={() => onOpen(entry.url)}
            className="focus-inside flex h-8 min-w-0 flex-1 items-center gap-2 rounded-control px-2 text-left text-ui"
          >
            <span className="min-w-0 shrink truncate">{entry.title || hostOf(entry.url)}</span>
            <span className="min-w-0 flex-1 shrink-[2] truncate text-meta text-muted-foreground">
              {hostOf(entry.url)}
            </span>
            {showsTime && (
              <time className="shrink-0 text-meta text-muted-foreground">{formatRelativeTime(entry.at, t)}</time>
            )}
          </button>
          {onRemove && (
            <Button
              variant="ghost"
              size="icon-xs"
              className="mr-1 text-muted-foreground hover:text-foreground"
              aria-label={t('browserWorkspace.removeBookmark')}
              title={t('browserWorkspace.removeBookmark')}
              onClick={() => onRemove(entry)}
            >
              <Icon name="close" />
            </Button>
          )}
        </li>
      ))}
    </ul>
  );
}

function Downloads({ downloads }: { downloads: readonly BrowserWorkspaceDownload[] }) {
  const { t } = useI18n();
  if (downloads.length === 0) return <Nothing>{t('browserWorkspace.noDownloads')}</Nothing>;
  // The bar needs a total above zero, as a progress element cannot have a maximum of 0. The value
  // is capped: 120 bytes received of 100 fill the bar and no more. Running and completed downloads
  // tell their received bytes; the other states are told in words, so each needs a translation
  // under browserWorkspace.download.
  return (
    <ul>
      {downloads.map(({ id, name, state, receivedBytes, totalBytes }) => (
        <li key={id} className="flex h-8 items-center gap-2 px-2 text-ui">
          <Icon name="file" className="text-muted-foreground" />
          <span title={name} className="min-w-0 flex-1 truncate">
            {name}
          </span>
          {state === 'progressing' && totalBytes > 0 && (
            <progress
              value={Math.min(receivedBytes, totalBytes)}
              max={totalBytes}
              aria-label={name}
              className="h-1 w-20"
            />
          )}
          <span className="shrink-0 text-meta text-muted-foreground tabular-nums">
            {state === 'progressing' || state === 'completed'
              ? formatBytes(receivedBytes)
              : t(`browserWorkspace.download.${state}`)}
          </span>
        </li>
      ))}
    </ul>
  );
}

function Tabs({ tabs, activeTabId }: { tabs: readonly BrowserWorkspaceTab[]; activeTabId: string }) {
  const { t } = useI18n();
  const surfaces = useWindowService('surfaceCommands');
  const { state } = useBrowserControl();
  // The tabs come from the workspace and the modes from the tab hosts, two sources that change
  // independently. A tab the hosts do not list counts as driven by the human.
  const modeOf = (tabId: string) => state.tabs.find((tab) => tab.rendererTabId === tabId)?.mode ?? 'human';
  return (
    <ul className="grid grid-cols-[repeat(auto-fill,minmax(11rem,1fr))] gap-2">
      {tabs.map((tab) => (
        <TabPreviewCard
          key={tab.tabId}
          tab={tab}
          visible
          active={tab.tabId === activeTabId}
          mode={t(`browserWorkspace.mode.${modeOf(tab.tabId)}`)}
          onOpen={() => surfaces.open(tab.tabId)}
        />
      ))}
    </ul>
  );
}

interface SitePermissionsProps {
  api: BrowserWorkspaceApi;
  ask: WorkspaceRequests;
  /**
   * Undefined when the state does not list the tab of this panel.
   */
  tab: BrowserWorkspaceTab | undefined;
  state: BrowserWorkspaceState;
}

function SitePermissions({ api, ask, tab, state }: SitePermissionsProps) {
  const { t } = useI18n();
  // URL.parse gives null for an address it cannot read, where the constructor would throw. Whether
  // an origin can have permissions is left to browserWorkspaceOrigin; without a result there is
  // only the note below.
  const origin = tab && browserWorkspaceOrigin(URL.parse(tab.url)?.origin);
  if (!tab || !origin) return <Nothing>{t('browserWorkspace.noSite')}</Nothing>;
  // Sent along with each decision, to name the very document it was made over and not just the
  // tab.
  const { tabId, documentGeneration } = tab;
  // Fullscreen is the one permission that depends on a capability; the others are always offered.
  const offered = BROWSER_SITE_PERMISSIONS.filter((name) => name !== 'fullscreen' || state.capabilities.fullscreen);
  return (
    <div className="flex flex-col">
      <p className="px-2 py-1 text-meta text-muted-foreground">{t('browserWorkspace.siteMay', { origin })}</p>
      {offered.map((permission) => {
        // Origin and permission must both match. Without a rule the menu shows 'ask'.
        const rule = state.sitePermissions.find((known) => known.origin === origin && known.permission === permission);
        // The menu shows the rule of the state, not the choice itself: a new choice is seen when
        // the state brings it, and after a failed request the old one remains.
        const decide = (decision: BrowserSiteDecision) =>
          void ask(api.setSitePermission({ tabId, documentGeneration, origin, permission, decision }));
        return (
          <label key={permission} className="flex h-9 items-center gap-2 px-2 text-ui">
            <span className="flex-1">{t(`browserWorkspace.permission.${permission}`)}</span>
            <NativeSelect
              data-testid={`browser-site-${permission}`}
              value={rule?.decision ?? 'ask'}
              onChange={(event) => decide(event.currentTarget.value as BrowserSiteDecision)}
            >
              {BROWSER_SITE_DECISIONS.map((decision) => (
                <NativeSelectOption key={decision} value={decision}>
                  {t(`browserWorkspace.decision.${decision}`)}
                </NativeSelectOption>
              ))}
            </NativeSelect>
          </label>
        );
      })}
    </div>
  );
}

/**
 * Takes a plain string, because it becomes the title of the empty state.
 */
const Nothing = ({ children }: { children: string }) => <EmptyState className="p-2!" title={children} />;
