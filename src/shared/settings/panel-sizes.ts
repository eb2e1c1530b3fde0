// How wide the panels of the window start and how far they can be drawn. Widths are pixels, splits are percentages.

interface SizeRange {
  readonly min: number;
  readonly max: number;
  readonly initial: number;
}

export const SIDEBAR_WIDTH: SizeRange = { min: 208, max: 400, initial: 248 };
export const SIDE_PANEL_WIDTH: SizeRange = { min: 320, max: 1600, initial: 440 };
export const FILE_TREE_WIDTH: SizeRange = { min: 160, max: 480, initial: 220 };
export const SIDE_PANEL_SPLIT_PERCENT: SizeRange = { min: 22, max: 78, initial: 45 };

export const SIDE_PANEL_SPLIT_KEYS = ['sidePanelSplitPreviewPercent', 'sidePanelSplitSubagentPercent'] as const;

/** Whole and within its range; nothing for what is no number. */
export function normalizeSize(range: SizeRange, value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value)) return undefined;
  return Math.min(range.max, Math.max(range.min, Math.round(value)));
}

/** The file tree was once kept as a share of the panel. */
export function fileTreeWidthFromPercent(percent: unknown): number | undefined {
  const share = normalizeSize(SIDE_PANEL_SPLIT_PERCENT, percent);
  return share === undefined ? undefined : normalizeSize(FILE_TREE_WIDTH, (SIDE_PANEL_WIDTH.initial * share) / 100);
}
