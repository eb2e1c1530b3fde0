/*
 * Lets the user drag a rectangle over a page and hands it on in the page's own units. On mounting
 * it takes the keyboard, unless the focus has moved since the selection was asked for, and listens
 * on the window for whatever should end the selection. Pointer events then build up the drawn box,
 * and finish checks that the page still lies where it did before it calls onSelect. The parent has
 * to unmount the overlay on either callback.
 */
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { BrowserCaptureClip } from '../../../../shared/browser-capture.ts';
import type { BrowserWorkspaceTab } from '../../../../shared/browser-workspace.ts';
import { useI18n } from '../../i18n-provider.tsx';

export interface AreaSelection {
  tab: BrowserWorkspaceTab;
  /** Where the page lies in the window. */
  bounds: BrowserCaptureClip;
  /** What had the keyboard when the selection was asked for. */
  focusOwner: Element | null;
}

interface AreaCaptureOverlayProps {
  selection: AreaSelection;
  /** Where the page lies now; nothing when it is not shown any longer. */
  measure: () => BrowserCaptureClip | undefined;
  onCancel: () => void;
  onSelect: (clip: BrowserCaptureClip) => void;
}

interface Point {
  x: number;
  y: number;
}

/** Lies exactly over a page, so that the user can draw what is to be pictured. */
export function AreaCaptureOverlay({ selection, measure, onCancel, onSelect }: AreaCaptureOverlayProps) {
  const { t } = useI18n();
  const { tab, bounds, focusOwner } = selection;
  const overlay = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState<{ from: Point; to: Point }>();
  // An effect event, so that a new onCancel from the parent does not run the effect again and take
  // the focus once more.
  const cancel = useEffectEvent(onCancel);

  useEffect(() => {
    const { activeElement } = document;
    // When the focused element is removed, for instance with a closing menu, the focus falls to
    // the body. That does not count as the user moving away.
    const hasOwnerLeft = activeElement === document.body && !focusOwner?.isConnected;
    if (activeElement !== focusOwner && !hasOwnerLeft) return cancel();
    // Escape must reach this window's document, so the focus leaves the page before the listeners
    // are set.
    overlay.current!.focus();
    const life = new AbortController();
    const on = (name: string, listener: (event: Event) => void) =>
      window.addEventListener(name, listener, { capture: true, signal: life.signal });
    on('keydown', (event) => {
      if ((event as KeyboardEvent).key !== 'Escape') return;
      // The listener runs in the capture phase and stops the key here, so that one Escape does not
      // also close something beneath.
      event.preventDefault();
      event.stopPropagation();
      cancel();
    });
    on('pointerdown', ({ target }) => {
      if (!overlay.current?.contains(target as Node)) cancel();
    });
    on('resize', () => cancel());
    // In the capture phase the blur of single elements passes here as well. Only that of the
    // window itself ends the selection.
    on('blur', ({ target }) => {
      if (target === window) cancel();
    });
    return () => life.abort();
  }, [focusOwner]);

  // Gives a point relative to the page, held within its edges. With bounds.x 100 and width 300,
  // clientX 450 gives 350 and is cut to 300, while clientX 80 gives -20 and becomes 0.
  const pointOf = ({ clientX, clientY }: PointerEvent): Point => ({
    x: Math.min(Math.max(clientX - bounds.x, 0), bounds.width),
    y: Math.min(Math.max(clientY - bounds.y, 0), bounds.height),
  });
  const finish = (event: PointerEvent) => {
    if (!drawn) return;
    setDrawn(undefined);
    // The box was drawn against the old bounds, so after a move or a change of size it would cover
    // something else.
    if (!isSameBox(measure(), bounds)) return onCancel();
    const { x, y, width, height } = boxOf(drawn.from, pointOf(event));
    // A mere click draws nothing, and the overlay stays for another try.
    if (width < 1 || height < 1) return;
    const { zoomFactor } = tab;
    // Window pixels become page units. At zoom factor 2 a box of 100 by 50 at 20, 10 turns into
    // one of 50 by 25 at 10, 5.
    onSelect({ x: x / zoomFactor, y: y / zoomFactor, width: width / zoomFactor, height: height / zoomFactor });
  };

  const box = drawn && boxOf(drawn.from, drawn.to);
  return createPortal(
    <div
      ref={overlay}
      role="dialog"
      aria-label={t('browserCapture.area')}
      data-testid="browser-capture-overlay"
      tabIndex={-1}
      className="fixed z-50 cursor-crosshair touch-none bg-overlay/20 outline-none select-none"
      style={{ left: bounds.x, top: bounds.y, width: bounds.width, height: bounds.height }}
      onPointerDown={(event) => {
        // A second pointer must not restart a drag that is under way.
        if (event.button !== 0 || drawn) return;
        // With the pointer captured, moves and the release arrive here even when they happen
        // outside of the overlay.
        event.currentTarget.setPointerCapture(event.pointerId);
        setDrawn({ from: pointOf(event), to: pointOf(event) });
      }}
      onPointerMove={(event) => setDrawn(drawn && { ...drawn, to: pointOf(event) })}
      onPointerUp={finish}
      onPointerCancel={onCancel}
    >
      <p className="pointer-events-none absolute top-3 left-1/2 -translate-x-1/2 rounded-card border border-border-strong bg-popover px-3 py-1.5 text-center text-ui shadow-menu">
        {t('browserCapture.areaHint')}
      </p>
      {box && (
        <div
          data-testid="browser-capture-rectangle"
          className="absolute border-2 border-ring bg-background/20"
          style={{ left: box.x, top: box.y, width: box.width, height: box.height }}
        />
      )}
    </div>,
    document.body,
  );
}

const boxOf = (a: Point, b: Point): BrowserCaptureClip => ({
  x: Math.min(a.x, b.x),
  y: Math.min(a.y, b.y),
  width: Math.abs(a.x - b.x),
  height: Math.abs(a.y - b.y),
});

/**
 * For an undefined box the first comparison already fails, so the others do not read from it.
 */
const isSameBox = (a: BrowserCaptureClip | undefined, b: BrowserCaptureClip) =>
  a?.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
