/*
 * Works out the width limits of a docked or overlaid panel and brings a split percentage of
 * unknown type into the range 22 to 78.
 */
import { MIN_DOCKED_TRANSCRIPT_WIDTH } from '../../../shared/shell-geometry.ts';

export const PANEL_MIN_WIDTH = 464;

export interface PanelLayout {
  mode: 'docked' | 'overlay';
  min: number;
  max: number;
}

export function clampSplitPercent(value: unknown): number {
  return Number.isFinite(value) ? Math.round(Math.min(78, Math.max(22, value as number))) : 45;
}

export function panelLayoutFor(available: number, overlay: boolean): PanelLayout {
  // Without a finite width there is no upper limit to compute, and `overlay` is ignored.
  if (!Number.isFinite(available)) return { mode: 'docked', min: PANEL_MIN_WIDTH, max: Infinity };
  if (overlay) return { mode: 'overlay', min: Math.min(PANEL_MIN_WIDTH, available), max: available };
  const max = Math.max(PANEL_MIN_WIDTH, available - MIN_DOCKED_TRANSCRIPT_WIDTH);
  return { mode: 'docked', min: PANEL_MIN_WIDTH, max };
}
