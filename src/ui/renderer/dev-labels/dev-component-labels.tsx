/*
 * Draws a dashed frame with its id around the labelled elements of the page, and names the one
 * under the pointer. Two hooks feed the drawing: one scans the page again after changes, scrolls
 * and resizes, the other follows the mouse. Both share the ref of the overlay, which they need to
 * leave the drawing itself out; otherwise each drawn label would set off the next scan.
 */
import { useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { type ComponentLabel, hoverLabelPlace, scanComponents } from './component-labels.ts';

interface HoverLabel {
  id: string;
  place: ReturnType<typeof hoverLabelPlace>;
}

const WATCHED: MutationObserverInit = {
  subtree: true,
  childList: true,
  attributes: true,
  attributeFilter: ['style', 'class', 'data-testid', 'hidden'],
};

// Shows a developer the test ids of the page, drawn over it.
export function DevComponentLabels() {
  const overlay = useRef<HTMLDivElement>(null);
  const labels = useComponentLabels(overlay);
  const hover = useHoverLabel(overlay);
  return createPortal(
    <div
      ref={overlay}
      aria-hidden="true"
      data-testid="dev-component-labels"
      className="pointer-events-none fixed inset-0 z-[80] overflow-hidden font-mono text-tiny text-foreground"
    >
      {labels.map(({ id, occurrence, depth, left, top, width, height }) => (
        <div
          key={`${id} ${occurrence}`}
          className="absolute border border-dashed border-info/60"
          style={{ left, top, width, height }}
        >
          <span className="absolute left-0 bg-popover px-1" style={{ top: 15 * depth }}>
            {occurrence ? `${id} ${occurrence}` : id}
          </span>
        </div>
      ))}
      {hover && (
        <span
          data-testid="dev-component-hover-label"
          className="absolute rounded-code border border-border-strong bg-popover px-1.5 whitespace-nowrap"
          style={{
            left: hover.place.left,
            top: hover.place.top,
            ...(hover.place.isLeftOfPointer && { translate: 'calc(-100% - 24px)' }),
          }}
        >
          {hover.id}
        </span>
      )}
    </div>,
    document.body,
  );
}

type Overlay = React.RefObject<HTMLElement | null>;

function useComponentLabels(overlay: Overlay): readonly ComponentLabel[] {
  const [labels, setLabels] = useState<readonly ComponentLabel[]>([]);
  useEffect(() => {
    let frame = 0;
    const scan = () => {
      // The id is cleared first, so that a change after this frame can ask for another scan.
      frame = 0;
      const found = scanComponents(document, overlay.current);
      // An equal result gives back the old array, so React does not draw again for changes that
      // moved no label.
      setLabels((last) => (JSON.stringify(last) === JSON.stringify(found) ? last : found));
    };
    const scanSoon = () => {
      // A burst of changes shares one frame: while an id is held, nothing more is requested.
      frame ||= requestAnimationFrame(scan);
    };
    const observer = new MutationObserver((changes) => {
      if (changes.some(({ target }) => !overlay.current?.contains(target))) scanSoon();
    });
    scanSoon();
    observer.observe(document.body, WATCHED);
    // Scroll events of elements do not bubble; the capture phase lets the window hear those of
    // inner lists too.
    window.addEventListener('scroll', scanSoon, true);
    window.addEventListener('resize', scanSoon);
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      window.removeEventListener('scroll', scanSoon, true);
      window.removeEventListener('resize', scanSoon);
    };
  }, [overlay]);
  return labels;
}

function useHoverLabel(overlay: Overlay): HoverLabel | undefined {
  const [hover, setHover] = useState<HoverLabel>();
  useEffect(() => {
    const move = ({ clientX: x, clientY: y }: MouseEvent) => {
      const isOverlay = (element: Element | null | undefined) => overlay.current?.contains(element ?? null) ?? false;
      const under = document.elementsFromPoint(x, y).find((element) => !isOverlay(element));
      // The nearest test id counts, whatever its size, so an element too small for a frame can
      // still be named here.
      const id = under?.closest<HTMLElement>('[data-testid]')?.dataset.testid;
      setHover(id ? { id, place: hoverLabelPlace({ x, y }, { width: innerWidth, height: innerHeight }) } : undefined);
    };
    window.addEventListener('mousemove', move);
    return () => window.removeEventListener('mousemove', move);
  }, [overlay]);
  return hover;
}
