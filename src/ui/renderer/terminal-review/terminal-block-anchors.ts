import type { IDecoration, IMarker, Terminal } from '@xterm/xterm';
import { Emitter } from '../../../shared/event.ts';

/** A place on the row of a command, behind its text. */
export interface BlockAnchorSlot {
  container: HTMLElement;
  /** How many characters fit into it. */
  columns: number;
}

type AnchoredTerminal = Pick<Terminal, 'buffer' | 'cols' | 'options' | 'registerMarker' | 'registerDecoration'>;

const GAP = 2;

// Keeps to the rows on which the commands of a terminal were typed, however far the text has moved since.
export class TerminalBlockAnchors implements Disposable {
  readonly #terminal: AnchoredTerminal;
  readonly #markers = new Map<number, IMarker>();
  readonly #annotations = new Map<number, { decoration: IDecoration; slot: BlockAnchorSlot }>();
  readonly #changed = new Emitter<void>();
  #version = 0;
  #isOver = false;

  readonly subscribe = (listener: () => void): (() => void) => this.#changed.event(listener);

  constructor(terminal: AnchoredTerminal) {
    this.#terminal = terminal;
  }

  get version(): number {
    return this.#version;
  }

  /** Called when the shell tells that a command begins: it stands on the line above then. */
  noteCommandStart = (blockId: number): void => {
    if (this.#markers.has(blockId)) return;
    const marker = this.#terminal.registerMarker(-1);
    if (!marker || marker.isDisposed) return;
    this.#markers.set(blockId, marker);
    marker.onDispose(() => {
      this.#markers.delete(blockId);
      this.#annotations.get(blockId)?.decoration.dispose();
      this.#bump();
    });
    this.#bump();
  };

  /** Nothing where the row has gone or is full. */
  attach = (blockId: number): BlockAnchorSlot | undefined => {
    const known = this.#annotations.get(blockId);
    if (known) return known.slot;
    const marker = this.#markers.get(blockId);
    if (!marker || marker.isDisposed) return undefined;
    const start = this.#endOfText(marker.line) + GAP;
    const columns = this.#terminal.cols - start;
    if (columns < GAP) return undefined;
    const decoration = this.#terminal.registerDecoration({ marker, x: start, width: columns, height: 1, layer: 'top' });
    if (!decoration) return undefined;
    const container = document.createElement('div');
    container.dataset.testid = 'terminal-block-annotation-anchor';
    container.dataset.blockId = String(blockId);
    const { fontFamily, fontSize } = this.#terminal.options; // what is written there is measured in columns
    Object.assign(container.style, { height: '100%', pointerEvents: 'auto', display: 'flex', alignItems: 'center' });
    Object.assign(container.style, { fontFamily, fontSize: `${fontSize}px` });
    const slot = { container, columns };
    decoration.onRender((element) => {
      if (container.parentElement !== element) element.append(container);
    });
    decoration.onDispose(() => {
      container.remove();
      if (this.#annotations.get(blockId)?.decoration === decoration) this.#annotations.delete(blockId);
    });
    this.#annotations.set(blockId, { decoration, slot });
    return slot;
  };

  dispose = (): void => {
    this.#isOver = true;
    for (const { decoration } of [...this.#annotations.values()]) decoration.dispose();
    for (const marker of [...this.#markers.values()]) marker.dispose();
  };

  [Symbol.dispose](): void {
    this.dispose();
  }

  #endOfText(row: number): number {
    const line = this.#terminal.buffer.active.getLine(row);
    for (let column = this.#terminal.cols - 1; column >= 0; column -= 1) {
      const cell = line?.getCell(column);
      if (cell?.getChars().trim()) return column + Math.max(1, cell.getWidth());
    }
    return 0;
  }

  #bump(): void {
    this.#version += 1;
    if (!this.#isOver) this.#changed.fire();
  }
}
