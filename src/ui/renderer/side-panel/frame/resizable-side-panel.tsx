import { type ReactNode, useRef, useState } from 'react';
import { normalizeSize, SIDE_PANEL_WIDTH } from '../../../../shared/settings/panel-sizes.ts';
import { useNarrowWidth } from '../../hooks/element-size.ts';
import { PANEL_MIN_WIDTH, panelLayoutFor } from '../../hooks/panel-layout.ts';
import type { usePresence } from '../../hooks/use-presence.ts';
import { usePane } from '../../shell/panes/pane-context.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { SidePanelAside } from './side-panel-aside.tsx';
import { SidePanelFrame } from './side-panel-frame.tsx';
import { usePersistedPanelWidth } from './use-persisted-panel-width.ts';

/** The width that the user gave to the panels beside panes, as far as this pane has room for it. */
export function useSidePanelSize() {
  const { tile } = usePane();
  const { isNarrow, width: available } = useNarrowWidth(tile);
  const layout = panelLayoutFor(available, isNarrow);
  const { width, ...changes } = usePersistedPanelWidth(useWindowService('api'), {
    defaultWidth: PANEL_MIN_WIDTH,
    settingsKey: 'sidePanelWidth',
    clamp: (wished) => normalizeSize(SIDE_PANEL_WIDTH, wished) ?? PANEL_MIN_WIDTH,
    commitUpdatesState: true,
  });
  return { layout, width: Math.min(layout.max, Math.max(layout.min, width)), ...changes };
}

interface ResizableSidePanelProps {
  /** Held by the caller, so that a panel opens at its width and does not grow into it. */
  size: ReturnType<typeof useSidePanelSize>;
  open: boolean;
  motion: ReturnType<typeof usePresence>;
  label: string;
  frameId?: string;
  frameTestId: string;
  testId: string;
  splitterTestId: string;
  /** It holds no web page itself, and may lie over one. */
  abovePages?: boolean;
  children: ReactNode;
}

/** The panel beside what a pane shows, with the handle that makes it wider. */
export function ResizableSidePanel(props: ResizableSidePanelProps) {
  const { size, open, motion, label, frameId, frameTestId, testId, splitterTestId, abovePages, children } = props;
  const { layout, width, setWidth, commitWidth } = size;
  const [resizing, setResizing] = useState(false);
  const frame = useRef<HTMLDivElement>(null);
  return (
    <SidePanelFrame
      ref={frame}
      motion={motion}
      shouldOpen={open}
      width={width}
      mode={layout.mode}
      resizing={resizing && open}
      testId={frameTestId}
      {...(frameId !== undefined && { id: frameId })}
      {...(abovePages && { abovePages })}
    >
      <SidePanelAside
        testId={testId}
        label={label}
        width={width}
        minWidth={layout.min}
        maxWidth={layout.max}
        resizeElementRef={frame}
        splitterTestId={splitterTestId}
        onWidthChange={(next) => {
          setResizing(true);
          setWidth(next);
        }}
        onWidthCommit={(next) => {
          setResizing(false);
          commitWidth(Math.max(PANEL_MIN_WIDTH, next)); // the least that a wide pane gives it again
        }}
      >
        {children}
      </SidePanelAside>
    </SidePanelFrame>
  );
}
