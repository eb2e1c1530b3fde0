/*
 * Takes a picture of the visible page, the full page or a drawn area, and attaches it to a message
 * composer. Each way passes through run, which keeps the busy and failed flags, and reads the tab
 * anew before attach asks for the picture. An area takes two runs: select opens the overlay, and
 * captureArea uses the drawn clip once it is certain that the page is still the same.
 */
import { useRef, useState } from 'react';
import type { BrowserCaptureClip } from '../../../../shared/browser-capture.ts';
import type { BrowserWorkspaceTab } from '../../../../shared/browser-workspace.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Menu, MenuContent, MenuItem, MenuTrigger } from '../../kit/menu.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { usePageHandle } from '../web-panel/page-navigation.ts';
import type { BrowserWorkspaceApi } from '../workspace/browser-workspace-store.ts';
import { type AreaSelection, AreaCaptureOverlay } from './area-capture-overlay.tsx';

export interface BrowserCaptureMenuProps {
  api: Pick<BrowserWorkspaceApi, 'getState' | 'capture'>;
  tabId: string;
  /** Whose composer gets the picture; without one that of the pane in use. */
  composerGroupId?: string | undefined;
}

/** Puts a picture of the page into the message that the user writes. */
export function BrowserCaptureMenu({ api, tabId, composerGroupId }: BrowserCaptureMenuProps) {
  const { t } = useI18n();
  const composers = useWindowService('composers');
  const layout = useWindowService('paneLayout');
  const registry = useWindowService('browserTabs')!;
  const button = useRef<HTMLButtonElement>(null);
  const hasPage = usePageHandle(tabId) !== undefined;
  const [isBusy, setBusy] = useState(false);
  const [isFailed, setFailed] = useState(false);
  const [selection, setSelection] = useState<AreaSelection>();

  // In window coordinates, the same ones that the overlay's pointer events use. It is undefined
  // when the tab has no slot.
  const measure = (): BrowserCaptureClip | undefined => {
    const box = registry.slot(tabId)?.getBoundingClientRect();
    return box && { x: box.left, y: box.top, width: box.width, height: box.height };
  };
  // False and a rejected promise both count as failure. The work must therefore return true when
  // it ends without a picture for a good reason, as select does.
  const run = async (work: () => Promise<boolean>) => {
    setBusy(true);
    setFailed(false);
    setFailed(!(await work().catch(() => false)));
    setBusy(false);
  };
  // The generation and zoom factor can change at any time, so they are read for each use and not
  // kept from a render.
  const readTab = async () => {
    const answer = await api.getState();
    return answer.ok ? answer.value.tabs.find((open) => open.tabId === tabId) : undefined;
  };
  // The document generation goes along, which ties the request to the document that was read.
  const attach = async (tab: BrowserWorkspaceTab, options: { fullPage?: true; clip?: BrowserCaptureClip }) => {
    const { documentGeneration } = tab;
    const answer = await api.capture({ tabId, documentGeneration, ...options });
    // Only the part after the comma is wanted: 'data:image/png;base64,AAAA' gives 'AAAA'.
    const data = answer.ok ? answer.value.dataUrl.split(',')[1] : undefined;
    // Looked up after the capture, so without a given group the pane that has the focus by then
    // gets the picture.
    const composer = composers.get(composerGroupId ?? layout.getSnapshot().focusedId);
    return data && composer ? composer.attachments.attachImage(data) : false;
  };

  const capture = (options: { fullPage?: true }) =>
    run(async () => {
      const tab = await readTab();
      return tab ? attach(tab, options) : false;
    });
  const select = () =>
    run(async () => {
      // Kept from before the wait. The menu may close meanwhile, which moves the focus without the
      // user's doing.
      const before = document.activeElement;
      const tab = await readTab();
      const bounds = measure();
      // A page that is not shown or has no area leaves nothing to draw on, and this is reported as
      // a failure.
      if (!tab || !bounds || bounds.width < 1 || bounds.height < 1) return false;
      const focusOwner = document.activeElement;
      // The body, the menu's button and the earlier element are where the focus may rest after the
      // menu has closed. Anywhere else means that the user went on to something different, so the
      // selection is dropped without an error.
      const hasMoved = ![document.body, button.current, before].includes(focusOwner as HTMLElement);
      if (!hasMoved) setSelection({ tab, bounds, focusOwner });
      return true;
    });
  const captureArea = ({ tab }: AreaSelection, clip: BrowserCaptureClip) => {
    setSelection(undefined);
    return run(async () => {
      const now = await readTab();
      // The clip was drawn on one document and divided by one zoom factor. If either has changed,
      // the same numbers would mark another part of the page. A tab that has gone fails here, too.
      const isSame = now?.documentGeneration === tab.documentGeneration && now.zoomFactor === tab.zoomFactor;
      return isSame ? attach(tab, { clip }) : false;
    });
  };

  const label = t('browserCapture.capture');
  return (
    <>
      <Menu modal={false}>
        <MenuTrigger asChild>
          <Button
            ref={button}
            variant="ghost"
            className="size-7! px-0! text-muted-foreground hover:text-foreground"
            data-testid="browser-capture-menu"
            aria-label={label}
            title={label}
            disabled={isBusy || !hasPage}
          >
            <Icon name="camera" />
          </Button>
        </MenuTrigger>
        <MenuContent
          align="end"
          onCloseAutoFocus={(event) => {
            // The closing menu would put the focus back on its button. That would take it from the
            // overlay, or from a place that the user has chosen since.
            const { activeElement } = document;
            if (selection || (activeElement !== document.body && activeElement !== button.current))
              event.preventDefault();
          }}
        >
          <MenuItem data-testid="browser-capture-viewport" onSelect={() => void capture({})}>
            {t('browserCapture.viewport')}
          </MenuItem>
          <MenuItem data-testid="browser-capture-full-page" onSelect={() => void capture({ fullPage: true })}>
            {t('browserCapture.fullPage')}
          </MenuItem>
          <MenuItem data-testid="browser-capture-area" onSelect={() => void select()}>
            {t('browserCapture.area')}
          </MenuItem>
        </MenuContent>
      </Menu>
      {isFailed && (
        <span role="alert" className="min-w-0 text-meta">
          {t('browserCapture.failed')}
        </span>
      )}
      {selection && (
        <AreaCaptureOverlay
          selection={selection}
          measure={measure}
          onCancel={() => setSelection(undefined)}
          onSelect={(clip) => void captureArea(selection, clip)}
        />
      )}
    </>
  );
}
