/*
 * Draws the strip by which a panel is resized with pointer or keyboard. The component only places
 * it and describes it to assistive technology; the sizes and limits in its props go to
 * useResizeHandle, whose controller supplies the handlers and the current maximum.
 */
import type { CSSProperties } from 'react';
import type { ResizeInput } from '../hooks/resize-controller.ts';
import { useResizeHandle } from '../hooks/use-resize-handle.ts';
import { aboveWebSurfaces } from '../hooks/web-surface-guard.ts';
import { cn } from './class-names.ts';

export interface ResizeHandleProps extends Omit<ResizeInput, 'unitsPerPixel'> {
  ariaLabel: string;
  /**
   * Handed to the controller's reset handler, which runs on a double click.
   */
  resetWidth: number;
  'data-testid'?: string;
  /** Over the panel's edge, or inside the panel where its edge is clipped. */
  variant?: 'straddle' | 'inset';
  style?: CSSProperties;
}

/**
 * Looked up by axis, then edge: strip pins the handle to that edge, and shifted moves it outward
 * by half its thickness. For the 8px strip that is 4px on each side of the edge.
 */
const places = {
  x: {
    start: { strip: 'left-0', shifted: '-translate-x-1/2' },
    end: { strip: 'right-0', shifted: 'translate-x-1/2' },
  },
  y: {
    start: { strip: 'top-0', shifted: '-translate-y-1/2' },
    end: { strip: 'bottom-0', shifted: 'translate-y-1/2' },
  },
};

export function ResizeHandle(props: ResizeHandleProps) {
  const { ariaLabel, resetWidth, 'data-testid': testId, variant = 'straddle', style, ...input } = props;
  // The default for axis serves this component alone; input reaches the hook as the caller gave
  // it.
  const { axis = 'x', edge, width, min } = input;
  const controller = useResizeHandle(input);
  // The separator's orientation is that of its line, not of the drag: resizing along x needs a
  // vertical line. The inset variant skips the shift, because a clipping panel would cut off the
  // outer half.
  const place = places[axis][edge];
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- a focusable separator is a control
    <div
      ref={aboveWebSurfaces}
      role="separator"
      tabIndex={0}
      aria-orientation={axis === 'x' ? 'vertical' : 'horizontal'}
      aria-label={ariaLabel}
      aria-valuenow={Math.round(width)}
      aria-valuemin={min}
      aria-valuemax={Math.round(controller.resolveMax())}
      data-testid={testId}
      style={style}
      onPointerDown={controller.onPointerDown}
      onKeyDown={controller.onKeyDown}
      onDoubleClick={controller.makeResetHandler(resetWidth)}
      className={cn(
        'group absolute z-10 flex touch-none items-center justify-center outline-none!',
        axis === 'x' ? 'inset-y-0 w-2 cursor-col-resize' : 'inset-x-0 h-2 cursor-row-resize',
        place.strip,
        variant === 'straddle' && place.shifted,
      )}
    >
      <span
        className={cn(
          'rounded-full transition-colors group-hover:bg-primary group-focus-visible:bg-primary',
          axis === 'x' ? 'h-full w-0.5' : 'h-0.5 w-full',
        )}
      />
    </div>
  );
}
