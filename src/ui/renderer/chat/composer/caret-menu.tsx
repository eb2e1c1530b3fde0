/*
 * Shows a floating list above an anchor element while the focus stays in the text field. CaretMenu
 * measures the anchor, renders into the document body and keeps the active row in view. Rows and
 * active index come from the caller: CaretOption reports hovering and choosing by index, and the
 * caller answers with a new activeIndex.
 */
import { type ComponentProps, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { aboveWebSurfaces } from '../../hooks/web-surface-guard.ts';
import { cn } from '../../kit/class-names.ts';
import { floatingLook } from '../../kit/popover.tsx';
import type { AnchorRef } from './inline-slash.ts';

export interface CaretMenuProps {
  open: boolean;
  /** For the text field, which keeps the focus and points at the active row. */
  id: string;
  label: string;
  testId: string;
  activeIndex: number;
  anchorRef: AnchorRef;
  rows: readonly ReactNode[];
  footer: ReactNode;
}

interface Place {
  left: number;
  width: number;
  bottom: number;
}

/**
 * The field must build its pointer to the active row with this same function, or the ids do not
 * match.
 */
export const optionId = (menuId: string, index: number): string => `${menuId}-${index}`;

/** A list above the composer, as wide as it, for the word that is being typed. */
export function CaretMenu({ open, id, label, testId, activeIndex, anchorRef, rows, footer }: CaretMenuProps) {
  const [place, setPlace] = useState<Place>();
  const list = useRef<HTMLDivElement>(null);
  const count = rows.length;

  useLayoutEffect(() => {
    const box = open ? anchorRef.current?.getBoundingClientRect() : undefined;
    // Measured from the lower edge of the window, so the list grows upwards: a window 800 high
    // with the anchor's top at 600 gives 204, a gap of 4 pixels. A closed menu clears the place.
    setPlace(box && { left: box.left, width: box.width, bottom: globalThis.innerHeight - box.top + 4 });
  }, [open, anchorRef, count, activeIndex]);

  // Depends on place as well, because the list is not in the document until a place is set, and
  // the first run finds nothing to scroll.
  useLayoutEffect(() => {
    list.current?.querySelector('[data-active="true"]')?.scrollIntoView?.({ block: 'nearest' });
  }, [activeIndex, place]);

  // Must stay below the hooks, which have to run on every render. The first render after opening
  // has no place yet and shows nothing.
  if (!open || !place || count === 0) return null;
  return createPortal(
    <div
      ref={aboveWebSurfaces}
      data-state="open"
      style={{ position: 'fixed', ...place }}
      className={cn(floatingLook, 'flex flex-col')}
    >
      <div
        ref={list}
        id={id}
        role="listbox"
        aria-label={label}
        data-testid={testId}
        className="max-h-[min(18rem,50vh)] overflow-y-auto overscroll-contain p-1"
      >
        {rows}
      </div>
      <div className="border-t border-border-subtle px-3 py-1.5 text-meta text-muted-foreground">{footer}</div>
    </div>,
    document.body,
  );
}

interface CaretOptionProps extends Pick<ComponentProps<'div'>, 'aria-disabled' | 'onContextMenu' | 'children'> {
  menuId: string;
  index: number;
  active: boolean;
  testId: string;
  onHover: (index: number) => void;
  onSelect: (index: number) => void;
}

/** One row: the pointer makes it the active one, and choosing it leaves the focus in the text field. */
export function CaretOption({ menuId, index, active, testId, onHover, onSelect, ...rest }: CaretOptionProps) {
  return (
    <div
      id={optionId(menuId, index)}
      role="option"
      aria-selected={active}
      data-active={active}
      data-testid={testId}
      className={cn(
        'flex min-h-8 w-full items-center gap-2 rounded-control px-2 text-ui',
        active && 'bg-accent text-foreground',
      )}
      onPointerEnter={() => onHover(index)}
      onMouseDown={(event) => {
        // Pressing would otherwise move the focus out of the text field. This holds for every
        // button, but only the main one goes on to select.
        event.preventDefault();
        if (event.button !== 0) return;
        onHover(index);
        onSelect(index);
      }}
      {...rest}
    />
  );
}
