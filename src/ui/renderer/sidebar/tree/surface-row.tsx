/*
 * Draws an open page or terminal as a tree row with icon, title, menu button and, where the
 * surface may be closed, a close button. Title and preview data are derived from the surface on
 * each render, and opening, closing and loading the preview are left to the shared actions. The
 * only state set up here is in the icon, which remembers that its image failed.
 */
import { memo, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Icon } from '../../kit/icon.tsx';
import { dragTab } from '../../shell/panes/pane-drag.ts';
import type { PreviewData } from '../preview/preview-controller.ts';
import { usePreview } from '../preview/use-preview.ts';
import { VIEW_LABELS } from '../places/view-labels.ts';
import { Dot } from './session-row.tsx';
import { closeLabel } from './tree-actions.ts';
import { useTreeContext } from './tree-context.ts';
import type { TreeSurface } from './tree-entries.ts';
import { RowButton, RowEnd, TreeItem, type TreeItemPlace } from './tree-item.tsx';

export interface SurfaceRowProps extends TreeItemPlace {
  surface: TreeSurface;
  current: boolean;
  /**
   * Drawn as words for 'exited' and as a dot for 'attention'. Without a status nothing is drawn.
   */
  status: 'attention' | 'exited' | undefined;
}

// One open page or terminal.
export const SurfaceTreeRow = memo(function SurfaceTreeRow({ surface, current, status, ...place }: SurfaceRowProps) {
  const { t } = useI18n();
  const { actions, openMenu } = useTreeContext();
  const { tabId, kind, ordinal, url } = surface;
  // Whatever is not a terminal is labelled as a web page.
  const kindLabel = VIEW_LABELS[kind === 'terminal' ? 'terminal' : 'web'].label;
  // An empty title or url is passed over like a missing one. With neither, a terminal whose
  // ordinal is 3 shows the label of its kind followed by 3.
  const title = surface.title || url || `${t(kindLabel)} ${ordinal}`;
  // Only a page has a url in its preview, and a null one becomes undefined.
  const data: PreviewData = kind === 'terminal' ? { kind, title } : { kind, title, url: url ?? undefined };
  const previewed = usePreview(data, () => actions.loadPreview(tabId, data));
  // Undefined for a surface without a projectRoot, and then the button is left out.
  const close = actions.closeSurface(surface);
  return (
    <TreeItem
      {...place}
      {...previewed}
      selected={current}
      aria-selected={current}
      data-testid={`sidebar-surface-tree-${tabId}`}
      draggable
      onDragStart={(event) => dragTab(event.dataTransfer, { tabId, kind, from: { pane: '' } })}
      onClick={() => actions.openSurface(surface)}
    >
      <span data-testid={`sidebar-surface-${tabId}`} className="flex min-w-0 flex-1 items-center gap-1.5">
        <SurfaceIcon key={surface.faviconDataUrl} {...surface} />
        <span className="truncate">{title}</span>
      </span>
      <RowEnd
        width="w-12"
        buttons={
          <>
            <RowButton
              icon="more"
              label={t('sidebar.surfaceMenu')}
              data-testid={`sidebar-surface-menu-${tabId}`}
              onClick={(event) => openMenu(event.currentTarget)}
            />
            {close && (
              <RowButton
                icon="close"
                label={t(closeLabel(kind))}
                data-testid={`sidebar-surface-close-${tabId}`}
                onClick={close}
              />
            )}
          </>
        }
      >
        {status && (
          <span data-testid={`sidebar-surface-status-${tabId}`} className="flex items-center text-meta">
            {status === 'exited' ? (
              t('sidebar.surfaceExited')
            ) : (
              <Dot mark="attention" className="bg-glass-warning" label={t('sidebar.surfaceAttention')} />
            )}
          </span>
        )}
      </RowEnd>
    </TreeItem>
  );
});

function SurfaceIcon({ kind, faviconDataUrl }: TreeSurface) {
  // Belongs to one image only. The row uses the image's data as the key of this component, so a
  // new favicon starts again with false. Without that key, one failure would hide the later ones
  // too.
  const [failed, setFailed] = useState(false);
  // A page without a usable favicon falls through to the globe.
  if (kind === 'browser' && faviconDataUrl && !failed) {
    return <img src={faviconDataUrl} alt="" className="size-4 shrink-0 rounded-code" onError={() => setFailed(true)} />;
  }
  return <Icon name={kind === 'terminal' ? 'terminal' : 'globe'} />;
}
