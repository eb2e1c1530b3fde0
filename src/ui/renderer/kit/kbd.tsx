/*
 * Draws a key cap that is at least as wide as it is high.
 */
import type { ReactNode } from 'react';

export function Kbd({ children }: { children: ReactNode }) {
  return (
    <kbd className="inline-flex h-4 min-w-4 items-center justify-center rounded-code border border-kbd-border bg-kbd-bg px-1 font-sans text-tiny text-muted-foreground">
      {children}
    </kbd>
  );
}
