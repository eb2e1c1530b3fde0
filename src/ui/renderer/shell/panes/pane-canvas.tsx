/*
 * Draws the panes as absolutely placed cells, with boxes in percent and contents taken from the
 * same pane layout. A hidden pane stays mounted and only loses its display, so the state inside it
 * is kept. The gutters are added once the canvas element exists, because they measure it and look
 * up cells in it.
 */
import { useEffect, useState } from 'react';
import { SHELL_GUTTER } from '../../../../shared/shell-geometry.ts';
import { PaneCell } from './pane-cell.tsx';
import { boxStyle, paneCellTestId, PaneGutters } from './pane-gutters.tsx';
import { CHAT, usePaneLayout } from './pane-layout.ts';
import { useWindowService } from '../window-services.ts';

// The panes lie on the canvas by their shares of it, each with half of the gap around it.
export function PaneCanvas() {
  const layout = useWindowService('paneLayout');
  const { panes, contentById, focusedId } = usePaneLayout();
  // State and not a ref: the effect and the gutters need another render when the element arrives.
  const [canvas, setCanvas] = useState<HTMLElement | null>(null);
  // What `attachCanvas` returns becomes the cleanup, run when the element or the layout changes.
  useEffect(() => (canvas ? layout.attachCanvas(canvas) : undefined), [layout, canvas]);
  return (
    <main className="relative min-w-0 flex-1">
      <div ref={setCanvas} data-testid="pane-canvas" className="absolute" style={{ inset: -SHELL_GUTTER / 2 }}>
        {panes.map(({ id, box, hidden, panelOpen, thumbnailOpen }) => {
          // A pane without an entry shows the chat.
          const { view, surface } = contentById.get(id) ?? CHAT;
          return (
            <div
              key={id}
              data-testid={paneCellTestId(id)}
              data-hidden={hidden}
              className="absolute"
              style={{ ...boxStyle(box), padding: SHELL_GUTTER / 2, ...(hidden && { display: 'none' }) }}
            >
              <PaneCell
                paneId={id}
                view={view}
                surface={surface}
                focused={id === focusedId}
                hidden={hidden}
                panelOpen={panelOpen}
                thumbnailOpen={thumbnailOpen}
              />
            </div>
          );
        })}
        {canvas && <PaneGutters canvas={canvas} />}
      </div>
    </main>
  );
}
