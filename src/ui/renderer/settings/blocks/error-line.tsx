/*
 * Shows an error as an alert, which screen readers announce when it appears.
 */
import type { ReactNode } from 'react';

export function ErrorLine({ children }: { children: ReactNode }) {
  return (
    <p role="alert" className="text-pretty text-destructive">
      {children}
    </p>
  );
}
