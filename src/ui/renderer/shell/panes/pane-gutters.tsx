/*
 * Places the bars between the panes and lets the user drag them. During a drag the new boxes are
 * written straight to the styles of the cells and bars, without a React render; only the release
 * reaches the layout through `resize`. The measured width of the canvas also switches the layout
 * in and out of single-tile mode.
 */
import { useEffect, useMemo } from 'react';
import { SINGLE_TILE_ENTER_WIDTH, SINGLE_TILE_EXIT_WIDTH } from '../../../../shared/shell-geometry.ts';
import { type ElementSize, useElementSize } from '../../hooks/element-size.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { ResizeHandle } from '../../kit/resize-handle.tsx';
import { testIdSelector } from '../../kit/test-ids.ts';
import { minimumAlong, usePaneLayout } from './pane-layout.ts';
import type { Box, PaneBox, PaneGutter } from './pane-tree.ts';
import { useWindowService } from '../window-services.ts';

/**
 * More than a hook for tests: `place` finds the cells by this id, so the canvas must set the same
 * one or the panes stop following the drag.
 */
export const paneCellTestId = (paneId: string) => `pane-cell:${paneId}`;
const gutterTestId = (key: string) => `pane-gutter:${key}`;

export const boxStyle = ({ left, top, width, height }: Box) => ({
  left: `${left}%`,
  top: `${top}%`,
  width: `${width}%`,
  height: `${height}%`,
});

type Preview = (gutter: PaneGutter, ratio: number) => { boxes: PaneBox[]; gutters: PaneGutter[] };

// Only what lies between the panes follows the size of the canvas: while the sidebar is dragged, no pane is drawn anew.
export function PaneGutters({ canvas }: { canvas: HTMLElement }) {
  const layout = useWindowService('paneLayout');
  const { gutters } = usePaneLayout();
  // The hook takes a ref-like object; the memo keeps it the same until the canvas changes.
  const size = useElementSize(useMemo(() => ({ current: canvas }), [canvas]));
  const { width } = size;
  useEffect(() => {
    // A width of zero would count as narrow and switch the mode, so it is passed over.
    if (width === 0) return;
    const { singleTile } = layout.getSnapshot();
    // The threshold depends on the present mode. With 600 to enter and 700 to leave, for example,
    // a width of 650 would keep whichever mode is on, so the layout would not flip back and forth.
    layout.setSingleTile(width < (singleTile ? SINGLE_TILE_EXIT_WIDTH : SINGLE_TILE_ENTER_WIDTH));
  }, [layout, width]);
  return gutters.map((gutter) => (
    <PaneGutterView
      key={gutter.key}
      gutter={gutter}
      canvas={canvas}
      size={size}
      previewResize={layout.previewResize}
      onResize={layout.resize}
    />
  ));
}

interface PaneGutterViewProps {
  gutter: PaneGutter;
  canvas: HTMLElement;
  size: ElementSize;
  previewResize: Preview;
  onResize: (gutter: PaneGutter, ratio: number) => void;
}

function PaneGutterView({ gutter, canvas, size, previewResize, onResize }: PaneGutterViewProps) {
  const { t } = useI18n();
  const { axis, leading, trailing } = gutter;
  const extent = axis === 'row' ? size.width : size.height;
  // Pixels that the two sides share: an extent of 1000 with shares of 30 and 20 gives 500.
  const combined = (extent * (leading + trailing)) / 100;
  const minimum = minimumAlong(axis);
  // With less than this, one side would fall below its minimum and `max` below `min`, so there is
  // no bar.
  if (combined < 2 * minimum) return null;

  const preview = (pixels: number) => {
    // The pixels are the leading side's new length: 200 of 500 is a ratio of 0.4.
    const { boxes, gutters } = previewResize(gutter, pixels / combined);
    for (const box of boxes) place(canvas, paneCellTestId(box.chatGroupId), box);
    for (const moved of gutters) place(canvas, gutterTestId(moved.key), moved);
  };
  // The handle's width values are lengths along the axis, so between panes in a column they are
  // heights.
  return (
    <div data-testid={gutterTestId(gutter.key)} className="absolute z-10" style={boxStyle(gutter)}>
      <ResizeHandle
        ariaLabel={t('pane.resize')}
        data-testid={`pane-gutter-bar:${gutter.key}`}
        edge="end"
        axis={axis === 'row' ? 'x' : 'y'}
        width={(extent * leading) / 100}
        min={minimum}
        max={combined - minimum}
        resetWidth={combined / 2}
        onWidthChange={preview}
        onWidthCommit={(pixels) => onResize(gutter, pixels / combined)}
      />
    </div>
  );
}

function place(canvas: HTMLElement, testId: string, box: Box): void {
  const element = canvas.querySelector<HTMLElement>(testIdSelector(testId));
  // An element may be absent, such as a bar that was not drawn for want of room; it is skipped.
  if (element) Object.assign(element.style, boxStyle(box));
}
