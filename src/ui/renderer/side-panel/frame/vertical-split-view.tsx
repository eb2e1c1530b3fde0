/*
 * Stacks two views in a grid and turns drags and key presses on the separator into a new share for
 * the upper one. The share is a percentage held by the caller, who gets each new value through the
 * callbacks. The measured height of the box links the pointer's pixels to that percentage.
 */
import { type ReactNode, useRef } from 'react';
import { SIDE_PANEL_SPLIT_PERCENT } from '../../../../shared/settings/panel-sizes.ts';
import { useElementSize } from '../../hooks/element-size.ts';
import { useResizeHandle } from '../../hooks/use-resize-handle.ts';

const KEY_STEP = 5;
const { min, max } = SIDE_PANEL_SPLIT_PERCENT;

export interface VerticalSplitViewProps {
  topPercent: number;
  onDragChange: (percent: number) => void;
  onCommit: (percent: number) => void;
  top: ReactNode;
  bottom: ReactNode;
  ariaLabel: string;
  testId: string;
  separatorTestId: string;
}

/** Two views over each other. Pointer and keys move the border between them. */
export function VerticalSplitView(props: VerticalSplitViewProps) {
  const { topPercent, onDragChange, onCommit, top, bottom, ariaLabel, testId, separatorTestId } = props;
  const box = useRef<HTMLDivElement>(null);
  const { height } = useElementSize(box);
  // The hook speaks of widths, yet here it is fed percentages of the height. In a box 500 pixels
  // high a pixel counts 100 / 500 = 0.2, so a drag of 50 pixels is worth 10 points.
  const controller = useResizeHandle({
    axis: 'y',
    edge: 'end',
    width: topPercent,
    unitsPerPixel: height > 0 ? 100 / height : 1,
    keyStep: KEY_STEP,
    min,
    max,
    onWidthChange: onDragChange,
    // Shows the value as well, since a commit may only save it, as `commitTopPercent` does.
    onWidthCommit: (percent) => {
      onDragChange(percent);
      onCommit(percent);
    },
  });
  return (
    <div
      ref={box}
      data-testid={testId}
      className="grid min-h-0 flex-1"
      style={{ gridTemplateRows: `minmax(0, ${topPercent}fr) minmax(20px, 1.25rem) minmax(0, ${100 - topPercent}fr)` }}
    >
      <div className="flex min-h-0 flex-col overflow-y-auto">{top}</div>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a focusable separator is a control */}
      <div
        role="separator"
        tabIndex={0}
        aria-orientation="horizontal"
        aria-label={ariaLabel}
        aria-valuenow={Math.round(topPercent)}
        aria-valuemin={min}
        aria-valuemax={max}
        data-testid={separatorTestId}
        onPointerDown={(event) => {
          // Without a measured height a pixel would count as a whole percent, so no drag starts;
          // keys need no height.
          if (height > 0) controller.onPointerDown(event);
        }}
        onKeyDown={controller.onKeyDown}
        className="group focus-inside flex cursor-row-resize touch-none items-center"
      >
        <span className="h-px w-full bg-border-subtle group-hover:bg-ui-line group-focus-visible:bg-ui-line" />
      </div>
      <div className="flex min-h-0 flex-col overflow-y-auto">{bottom}</div>
    </div>
  );
}
