import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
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

export const optionId = (menuId: string, index: number): string => `${menuId}-${index}`;

/** A list above the composer, as wide as it, for the word that is being typed. */
export function CaretMenu({ open, id, label, testId, activeIndex, anchorRef, rows, footer }: CaretMenuProps) {
  const [place, setPlace] = useState<Place>();
  const list = useRef<HTMLDivElement>(null);
  const count = rows.length;

  useLayoutEffect(() => {
    const box = open ? anchorRef.current?.getBoundingClientRect() : undefined;
    setPlace(box && { left: box.left, width: box.width, bottom: globalThis.innerHeight - box.top + 4 });
  }, [open, anchorRef, count, activeIndex]);

  useLayoutEffect(() => {
    list.current?.querySelector('[data-active="true"]')?.scrollIntoView?.({ block: 'nearest' });
  }, [activeIndex, place]);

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

/** Rows of both menus look and measure alike. */
export const caretRow = (active: boolean): string =>
  cn('flex min-h-8 w-full items-center gap-2 rounded-control px-2 text-ui', active && 'bg-accent text-foreground');
