import type { SurfaceKind } from '../../../../shared/main-layout.ts';

// Names for the terminals, pages and folders of this window. The scope is new for each load of the page, so that a tab
// restored from an earlier one never shares its id with a new one.
const scope = crypto.getRandomValues(new Uint32Array(1))[0]!.toString(16).padStart(8, '0');
let count = 0;

export function allocateTabId(kind: SurfaceKind): string {
  count += 1;
  return `${kind}:${scope}-${count}`;
}

// Terminals are numbered in one row, wherever in the window they are shown.
export class TerminalNumbers {
  readonly #numbers = new Map<string, number>();

  /** The terminal keeps the number it has; else it gets the one it brings, when that is free; else the next. */
  numberOf(tabId: string, wished?: number): number {
    const given = this.#numbers.get(tabId);
    if (given !== undefined) return given;
    const taken = [...this.#numbers.values()];
    const number = wished !== undefined && !taken.includes(wished) ? wished : Math.max(0, ...taken) + 1;
    this.#numbers.set(tabId, number);
    return number;
  }
}

export const terminalNumbers = new TerminalNumbers();
