/*
 * Shows a text on one line and lets it move only when it is wider than its box. An invisible copy
 * gives the full width, marqueeSeconds turns both widths into a duration or undefined, and that
 * result selects the moving or the truncated form. With reduced motion nothing is measured and the
 * text stays truncated, its full wording in the title.
 */
import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react';
import { useReducedMotion } from '../hooks/reduced-motion.ts';
import { cn } from './class-names.ts';

export interface MarqueeTextProps {
  text: string;
  className?: string;
  'data-testid'?: string;
}

/**
 * Must match the pr-6 after each copy of the text, which is 24px at the usual root font size.
 */
const GAP_PX = 24;
const PX_PER_SECOND = 40;
const MOVING_SHARE = 0.84; // of each round; the rest of the time the text stands still

// How long one round takes, or nothing when the text fits.
export function marqueeSeconds(textWidth: number, boxWidth: number): number | undefined {
  // The text's width can be fractional while clientWidth is a whole number, so one pixel of
  // difference is not taken as overflow.
  if (textWidth <= boxWidth + 1) return undefined;
  return Math.max(8, (textWidth + GAP_PX) / PX_PER_SECOND / MOVING_SHARE);
}

export function MarqueeText({ text, className, 'data-testid': testId }: MarqueeTextProps) {
  const outer = useRef<HTMLSpanElement>(null);
  const copy = useRef<HTMLSpanElement>(null);
  const [measured, setMeasured] = useState<number>();
  const still = useReducedMotion();

  // A layout effect measures before the browser paints, so an overflowing text does not flash in
  // its truncated form first.
  useLayoutEffect(() => {
    const box = outer.current;
    const hidden = copy.current;
    if (still || !box || !hidden) return undefined;
    const measure = () => setMeasured(marqueeSeconds(hidden.getBoundingClientRect().width, box.clientWidth));
    measure();
    if (typeof ResizeObserver === 'undefined') return undefined;
    const observer = new ResizeObserver(measure);
    // Both are watched: the box changes with the layout, the copy with its font. Where
    // ResizeObserver does not exist, the first measurement stands until text or still changes.
    observer.observe(box);
    observer.observe(hidden);
    return () => observer.disconnect();
  }, [text, still]);

  // A measurement from before reduced motion was turned on may still be in state, so it is ignored
  // here.
  const seconds = still ? undefined : measured;
  const moving = seconds !== undefined;
  return (
    <span
      ref={outer}
      title={text}
      data-testid={testId}
      data-marquee={moving ? 'animate' : 'static'}
      {...(moving && { tabIndex: 0 })}
      className={cn(
        'relative block min-w-0',
        moving ? 'qor-marquee-viewport qor-marquee-fade focus-inside' : 'truncate',
        className,
      )}
    >
      {!still && (
        <span ref={copy} aria-hidden="true" className="invisible absolute whitespace-nowrap">
          {text}
        </span>
      )}
      {moving ? (
        <span className="qor-marquee-track" style={{ '--qor-marquee-duration': `${seconds}s` } as CSSProperties}>
          <span className="pr-6">{text}</span>
          <span aria-hidden="true" className="pr-6">
            {text}
          </span>
        </span>
      ) : (
        text
      )}
    </span>
  );
}
