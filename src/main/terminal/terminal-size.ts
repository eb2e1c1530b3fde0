/**
 * Makes any size usable for a terminal: 5000 columns become 1000, and 0, 2.5 or nothing becomes
 * 80.
 */
const MAX_TERMINAL_COLS = 1000;
const MAX_TERMINAL_ROWS = 500;

const within = (value: unknown, usual: number, max: number) =>
  Number.isInteger(value) && (value as number) > 0 ? Math.min(value as number, max) : usual;

export const terminalSize = ({ cols, rows }: { cols?: unknown; rows?: unknown }) => ({
  cols: within(cols, 80, MAX_TERMINAL_COLS),
  rows: within(rows, 24, MAX_TERMINAL_ROWS),
});
