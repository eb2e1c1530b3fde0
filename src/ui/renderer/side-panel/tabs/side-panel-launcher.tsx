/*
 * Renders the start page of the side panel: visited sites, then tool activity, then the items that
 * can be opened. The first two appear only when they have something to show, and each has a height
 * limit so that the launcher below keeps some room. The items come from `LauncherItems`, and
 * choosing one passes its kind to `onOpen`.
 */
import type { ReactNode } from 'react';
import { type ActivityActions, ToolActivitySummary } from '../activity/tool-activity-summary.tsx';
import type { ToolActivityDigest } from '../../chat/pane/activity/tool-activity-digest.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { LauncherItems } from './launcher-items.tsx';
import type { SideTabKind } from './side-tab.ts';

/**
 * The inherited actions are not used here; they are gathered as `actions` and handed on to
 * `ToolActivitySummary`.
 */
export interface SidePanelLauncherProps extends ActivityActions {
  onOpen: (kind: SideTabKind) => void;
  /**
   * Tested only for being truthy. A React element counts as present even if it renders nothing, so
   * the caller has to pass null or undefined to leave the section and its border out.
   */
  visitedSites: ReactNode;
  activity: ToolActivityDigest;
}

/** What the panel shows while no tab is chosen: what the agent did, and what can be opened. */
export function SidePanelLauncher({ onOpen, visitedSites, activity, ...actions }: SidePanelLauncherProps) {
  const { t } = useI18n();
  const hasActivity = hasCalls(activity);
  // With neither section above it the launcher is centred in the panel; otherwise it follows
  // directly below them.
  const isAlone = !hasActivity && !visitedSites;
  const title = t('chatPreviewRail.launcher.title');
  return (
    <div
      data-testid="chat-side-panel-launcher"
      className={cn('flex min-h-0 flex-1 flex-col overflow-y-auto', isAlone && 'justify-center')}
    >
      {visitedSites && (
        <div
          data-testid="chat-side-panel-launcher-visited"
          className="flex max-h-[min(40%,11rem)] shrink-0 flex-col overflow-hidden border-b border-border-subtle"
        >
          {visitedSites}
        </div>
      )}
      {hasActivity && (
        <div
          data-testid="chat-side-panel-launcher-tool-activity"
          className="max-h-[min(50%,14rem)] shrink-0 overflow-y-auto border-b border-border-subtle"
        >
          <ToolActivitySummary activity={activity} {...actions} />
        </div>
      )}
      <section className="mx-auto flex w-full max-w-80 flex-col gap-3 p-4">
        <header className="flex flex-col items-center gap-1 text-center">
          <Icon name="panelRight" className="text-muted-foreground" />
          <h2 className="text-read font-semibold">{title}</h2>
          <p className="text-ui text-pretty text-muted-foreground">{t('chatPreviewRail.launcher.subtitle')}</p>
        </header>
        <div role="menu" aria-label={title} className="flex flex-col">
          <LauncherItems
            onOpen={onOpen}
            renderItem={({ kind }, content, open) => (
              <button
                type="button"
                role="menuitem"
                data-testid={`chat-side-panel-launcher-${kind}`}
                onClick={open}
                className="focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-ui hover:bg-accent/60"
              >
                {content}
              </button>
            )}
          />
        </div>
      </section>
    </div>
  );
}

/**
 * One count above zero is enough, whichever it is: a digest with a single read file and zeros
 * elsewhere sums to 1 and shows the section. The counts are added only for this test, and the sum
 * is not displayed.
 */
function hasCalls(activity: ToolActivityDigest): boolean {
  const { toolCallCount, pluginCallCount, mcpCallCount, readFileCount, changedFileCount, fetchedPageCount } = activity;
  return toolCallCount + pluginCallCount + mcpCallCount + readFileCount + changedFileCount + fetchedPageCount > 0;
}
