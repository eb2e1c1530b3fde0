/*
 * Lays out the title band: the path on the left, a stretch to drag the window by, then the status
 * controls and the bell. The measured width decides whether the controls stand in the row or fold
 * into a menu with a count. Both layouts receive the same elements, and a context around the menu
 * makes the pills draw themselves as rows.
 */
import { type ReactNode, type SyntheticEvent, useState } from 'react';
import type { AppUpdateState } from '../../../contract/types/app.ts';
import { updateViewNeedsUser } from '../../../marketplace/update-state.ts';
import { useNarrowWidth } from '../hooks/element-size.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import { Menu, MenuContent, MenuTrigger } from '../kit/menu.tsx';
import { OverflowMenuContext } from '../kit/toolbar-button.tsx';
import { AppUpdateBadge } from './app-update-badge.tsx';
import {
  BootstrapStatusPill,
  type BootstrapStatusPillProps,
  isBootstrapWorthTelling,
} from './bootstrap-status-pill.tsx';
import { PluginUpdatesPill, type PluginUpdatesPillProps } from './plugin-updates-pill.tsx';
import { StatusPill } from './status-pill.tsx';
import { ViewPathNav, type ViewNav } from './view-path-nav.tsx';
import { ZoomIndicator } from './zoom-controls.tsx';

export interface MainToolbarProps {
  viewNav: ViewNav;
  /** The bell. */
  notificationHistory: ReactNode;
  /** Controls that other features add. */
  controls?: ReactNode;
  /**
   * Without it there is no developer pill, even in developer mode.
   */
  onOpenDevTools?: (() => void) | undefined;
  appUpdateState?: AppUpdateState;
  appUpdateInFlight?: boolean;
  onDownloadAppUpdate?: () => void;
  onInstallAppUpdate?: () => void;
  onSkipAppUpdate?: () => void;
  pluginUpdates?: PluginUpdatesPillProps;
  bootstrapStatus?: BootstrapStatusPillProps;
}

/**
 * Both limits are the same, so the layout changes at a single width: 768 is roomy and 767 is
 * narrow.
 */
const ROOMY = { enter: 768, exit: 768 };
const IDLE: AppUpdateState = { kind: 'idle' };
/**
 * Read from the global object at each render, and just the value true itself counts.
 */
const isDevMode = () => (globalThis as { __qorDevMode?: boolean }).__qorDevMode === true;
const ownClick = (event: SyntheticEvent) => event.stopPropagation(); // two on the title band would resize the window

// What the title band holds: where the user is, and what there is to know of the application.
export function MainToolbar(props: MainToolbarProps) {
  const { viewNav, notificationHistory, controls, onOpenDevTools, pluginUpdates, bootstrapStatus } = props;
  const { appUpdateState = IDLE, appUpdateInFlight = false } = props;
  const { t } = useI18n();
  // Kept in state rather than in a ref, because the element has to cause another render before the
  // width hook can receive it.
  const [toolbar, setToolbar] = useState<HTMLElement | null>(null);
  const { isNarrow } = useNarrowWidth(toolbar, ROOMY);

  // Becomes false or undefined when it does not apply; React draws neither, and the count below
  // turns both into no entry.
  const devTools = isDevMode() && onOpenDevTools && (
    <StatusPill
      tone="warning"
      icon="code"
      label="Dev"
      title={t('mainToolbar.devToolsTooltip')}
      ariaLabel={t('mainToolbar.devToolsTitle')}
      trailing={<span className="text-tiny text-muted-foreground">⇧⌘D</span>}
      testId="dev-tools-toggle"
      onClick={onOpenDevTools}
    />
  );
  // Shared by both layouts. Moving between them puts the elements under another parent, so React
  // mounts them afresh and their local state is lost.
  const status = (
    <>
      <AppUpdateBadge
        state={appUpdateState}
        inFlight={appUpdateInFlight}
        onDownload={props.onDownloadAppUpdate}
        onInstall={props.onInstallAppUpdate}
        onSkip={props.onSkipAppUpdate}
      />
      {pluginUpdates && <PluginUpdatesPill {...pluginUpdates} />}
      <ZoomIndicator />
      {controls}
      {bootstrapStatus && <BootstrapStatusPill {...bootstrapStatus} />}
    </>
  );
  // Counts kinds of news, not single items: an available update, three waiting plugin updates and
  // the developer pill make 3. The zoom and the added controls are left out. A condition here must
  // match the one by which its pill draws itself, or the number would promise rows that the menu
  // lacks.
  const count = [
    appUpdateState.kind !== 'idle',
    pluginUpdates?.updates.some(updateViewNeedsUser),
    isBootstrapWorthTelling(bootstrapStatus?.status ?? null),
    Boolean(devTools),
  ].filter(Boolean).length;

  return (
    <div ref={setToolbar} data-testid="main-toolbar" className="flex min-w-0 flex-1 items-center gap-1">
      <ViewPathNav {...viewNav} />
      <div data-testid="main-toolbar-drag-band" className="h-8 min-w-4 flex-1" />
      <div className="flex shrink-0 items-center gap-1" onDoubleClick={ownClick}>
        {isNarrow ? (
          <StatusMenu count={count}>
            {status}
            {devTools}
          </StatusMenu>
        ) : (
          <div data-testid="toolbar-status-controls" className="flex items-center gap-1">
            {status}
          </div>
        )}
        {notificationHistory}
        {!isNarrow && devTools}
      </div>
    </div>
  );
}

/**
 * The classes of the content depend on the order of its children. Pills end with a separator, and
 * the one directly before the closing paragraph is hidden, as it would divide nothing. That
 * paragraph is displayed only when it is the sole child, which is how an empty menu gets its text.
 * An element added after it, or a wrapper around the rows, would break both rules.
 */
function StatusMenu({ count, children }: { count: number; children: ReactNode }) {
  const { t } = useI18n();
  // Serves as title and spoken label, so the number is still told at zero, when the visible one is
  // hidden.
  const label = t('mainToolbar.statusOverflow', { count });
  return (
    <Menu modal={false}>
      <MenuTrigger asChild>
        <Button
          variant="ghost"
          className="h-7! gap-1! border border-border px-1.5!"
          aria-label={label}
          title={label}
          data-testid="toolbar-status-overflow"
        >
          <Icon name="more" />
          <span
            data-testid="toolbar-status-overflow-count"
            className={cn('text-tiny text-muted-foreground tabular-nums', count === 0 && 'hidden')}
          >
            {count}
          </span>
        </Button>
      </MenuTrigger>
      <MenuContent
        align="end"
        data-testid="toolbar-status-menu"
        className="max-w-80 [&>[role=separator]:nth-last-child(2)]:hidden"
      >
        <OverflowMenuContext value>{children}</OverflowMenuContext>
        <p className="hidden px-2 py-1 text-ui text-muted-foreground only:block">{t('mainToolbar.statusNothing')}</p>
      </MenuContent>
    </Menu>
  );
}
