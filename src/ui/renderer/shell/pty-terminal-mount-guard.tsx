/*
 * Draws a terminal tab only in the location that owns its mount; in any other place the children
 * are not called and a notice is shown instead.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { type SurfaceLocation, useSurfaceMount } from './surfaces/surface-mounts.ts';

export interface PtyTerminalMountGuardProps {
  tabId: string;
  location: SurfaceLocation;
  /** Draws the terminal where it is at home. */
  children: (purpose: 'side-panel' | 'workspace') => ReactNode;
}

export function PtyTerminalMountGuard({ tabId, location, children }: PtyTerminalMountGuardProps) {
  const { t } = useI18n();
  const { owned, ownerLocation } = useSurfaceMount(tabId, location);
  // Locations other than 'side-panel' are all passed on as 'workspace'.
  if (owned) return children(location === 'side-panel' ? 'side-panel' : 'workspace');
  return (
    <div
      data-testid="pty-terminal-mounted-elsewhere"
      data-owner-location={ownerLocation ?? ''}
      className="flex size-full items-center justify-center p-4 text-center text-ui text-muted-foreground"
    >
      {t('ptyTerminal.mountedElsewhere')}
    </div>
  );
}
