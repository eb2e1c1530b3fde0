/*
 * Shows one web address and offers ways to open it, without loading the page on its own. The
 * address is checked first: one that is refused gets a plain view with its text and a copy button.
 * For one that passes, both ways of opening use the address that the check gave back, not the raw
 * one. One way goes out through the api, the other pins a browser tab in the side panel that this
 * view stands in.
 */
import { use } from 'react';
import { validateExternalUrl } from '../../../../shared/external-url.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon } from '../../kit/icon.tsx';
import type { QorApi } from '../../qor-api.ts';
import { PaneContext } from '../../shell/panes/pane-context.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';
import type { SidePanelStore } from '../side-panel-store.ts';
import { CopyValueButton } from './copy-value-button.tsx';
import type { UrlTarget } from './preview-target.ts';

export interface UrlTargetViewerProps {
  api: Pick<QorApi, 'openExternalUrl'>;
  target: Pick<UrlTarget, 'title' | 'url'>;
  /**
   * Without the header its address line and icon button go, but the link in the middle still opens
   * the page.
   */
  showHeader?: boolean;
}

/** An address of the web that was met in a conversation. Its page is opened only when the user wants to see it. */
export function UrlTargetViewer({ api, target: { title, url }, showHeader = true }: UrlTargetViewerProps) {
  const { t } = useI18n();
  const panel = useOwnPanel();
  const checked = validateExternalUrl(url);
  // This view has no way to open the address, so a refused one is not passed on from here; it can
  // still be read and copied.
  if (!checked.ok) {
    return (
      <div className="flex flex-col gap-3 p-4">
        <h3 className="text-ui font-medium">{title}</h3>
        <p data-selectable="" className="font-mono text-meta wrap-anywhere text-muted-foreground">
          {url}
        </p>
        <CopyValueButton value={url} />
      </div>
    );
  }
  // A failure is only logged, and the view stays as it is.
  const open = () => {
    api.openExternalUrl(checked.url).catch((error: unknown) => console.warn('[side-panel] not opened:', error));
  };
  const label = t('chatPreviewRail.openUrl');
  // Without a panel this is not set, and the main action is left out below, so that only the link
  // remains.
  const openHere = panel && (() => panel.openPinned({ source: 'browser', url: checked.url }));
  return (
    <div data-testid="chat-side-panel-url-viewer" className="flex min-h-0 flex-1 flex-col">
      {showHeader && (
        <header
          data-native-page-chrome="background"
          className="flex h-9 shrink-0 items-center gap-2 border-b border-border-subtle pr-2 pl-3"
        >
          <Icon name="globe" className="text-muted-foreground" />
          <span title={checked.url} className="min-w-0 flex-1 truncate text-ui">
            {checked.url}
          </span>
          <Button variant="ghost" className="size-7! px-0!" aria-label={label} title={label} onClick={open}>
            <Icon name="external" />
          </Button>
        </header>
      )}
      <EmptyState
        align="center"
        className="m-auto"
        title={title}
        {...(openHere && {
          action: { label: t('chatPreviewRail.openPage'), icon: <Icon name="globe" />, onClick: openHere },
        })}
        links={[{ label, onClick: open }]}
      />
    </div>
  );
}

/** The panel that this stands in. */
function useOwnPanel(): SidePanelStore | undefined {
  // The window services hold the panels by pane id, and the pane context tells which id is ours.
  // Outside a pane, or for a pane without a panel, there is no result, which callers must allow
  // for.
  const { sidePanels } = use(WindowServicesContext);
  const pane = use(PaneContext);
  return pane && sidePanels?.get(pane.paneId);
}
