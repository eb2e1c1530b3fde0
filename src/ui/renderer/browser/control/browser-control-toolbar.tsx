/*
 * Lays out the row above a page: the address controls passed as children, the capture menu, the
 * switch for the tools panel and the agent status. Whether the panel shows is the only state kept
 * here; the switch, the search shortcut and Escape change it. The capture menu is keyed by the
 * tab, so its busy flag, failure and open selection start afresh when another tab comes.
 */
import { type ReactNode, useRef, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import type { QorApi } from '../../qor-api.ts';
import { BrowserWorkspacePanel } from '../workspace/browser-workspace-panel.tsx';
import { AgentControlStatus } from './agent-control.tsx';
import { BrowserCaptureMenu } from './capture-menu.tsx';
import { usePageSearch } from './use-page-search.ts';

export interface BrowserControlToolbarProps {
  api: QorApi;
  tabId: string;
  onOpenUrl: (url: string) => void;
  composerGroupId?: string | undefined;
  /** The address and the steps through the web, which share the row where there is room. */
  children: ReactNode;
}

/** What the user can do with a page, and who else acts in it. */
export function BrowserControlToolbar({
  api,
  tabId,
  onOpenUrl,
  composerGroupId,
  children,
}: BrowserControlToolbarProps) {
  const { t } = useI18n();
  const [showsTools, setShowsTools] = useState(false);
  const bar = useRef<HTMLDivElement>(null);
  // The ref serves two ends: the hook finds the surrounding web panel from it, and the callback
  // finds the search field in it.
  usePageSearch(bar, tabId, () => {
    // The panel appears only with the next render. If the tools were closed, the query below finds
    // no field yet and does nothing.
    setShowsTools(true);
    bar.current?.querySelector<HTMLInputElement>('[data-testid="browser-find"]')?.select(); // of tools that are open
  });
  const label = t('agentBrowser.workspace');
  return (
    <div
      ref={bar}
      className="shrink-0 border-b border-border-subtle"
      onKeyDown={(event) => {
        // Escape is left alone when something inside has already used it, or when there is no
        // panel to close.
        if (event.key !== 'Escape' || !showsTools || event.defaultPrevented) return;
        event.preventDefault();
        setShowsTools(false);
      }}
    >
      <div
        data-testid="browser-control-toolbar"
        data-native-page-chrome="background"
        className="flex flex-wrap items-center gap-x-0.5 gap-y-1 px-1.5 py-1"
      >
        <div className="flex min-w-56 flex-1 items-center gap-0.5">{children}</div>
        <BrowserCaptureMenu key={tabId} api={api.browserWorkspace} {...{ tabId, composerGroupId }} />
        <Button
          variant="ghost"
          className="size-7! px-0! text-muted-foreground hover:text-foreground"
          data-testid="browser-workspace-toggle"
          aria-label={label}
          title={label}
          aria-expanded={showsTools}
          onClick={() => setShowsTools(!showsTools)}
        >
          <Icon name="more" />
        </Button>
        <AgentControlStatus {...{ api, tabId }} />
      </div>
      {showsTools && <BrowserWorkspacePanel api={api.browserWorkspace} {...{ tabId, onOpenUrl }} />}
    </div>
  );
}
