/*
 * Draws a short label on one line, with a stronger border and text colour when it is active; a
 * long text is neither wrapped nor shrunk.
 */
import type { ReactNode } from 'react';
import { cn } from '../../kit/class-names.ts';

interface BadgeProps {
  children: ReactNode;
  /**
   * Shown by the browser on hover.
   */
  title?: string | undefined;
  /** The one of several that holds. */
  active?: boolean;
}

export function Badge({ children, title, active = false }: BadgeProps) {
  return (
    <span
      title={title}
      className={cn(
        'inline-flex h-4.5 shrink-0 items-center rounded-code border px-1 text-tiny font-normal whitespace-nowrap',
        active ? 'border-border-strong text-foreground' : 'border-border text-muted-foreground',
      )}
    >
      {children}
    </span>
  );
}
