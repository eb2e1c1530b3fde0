import { FitAddon } from '@xterm/addon-fit';
import { type ITheme, Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import type { TerminalFont } from '../../../shared/appearance.ts';
import { readBlockStart } from '../../../shared/terminal-session.ts';
import { TerminalBlockAnchors } from '../terminal-review/terminal-block-anchors.ts';
import type { TerminalSize } from './terminal-connection.ts';

export interface TerminalLook {
  theme: ITheme;
  font: TerminalFont;
}

interface ScreenNeeds {
  look: TerminalLook;
  onInput: (data: string) => void;
  onResize: (size: TerminalSize) => void;
  onCommandStart: (blockId: number) => void;
  copy: (text: string) => void;
}

// The emulator in a place of the page: it draws what the shell writes, and answers what programs ask it.
export class TerminalScreen implements Disposable {
  readonly anchors: TerminalBlockAnchors;
  readonly #place: HTMLElement;
  readonly #terminal: Terminal;
  readonly #fit = new FitAddon();
  readonly #sizes: ResizeObserver;
  #markerToken = '';
  #replays = 0;

  constructor(place: HTMLElement, needs: ScreenNeeds) {
    const { look, onInput, onResize, onCommandStart, copy } = needs;
    this.#place = place;
    const terminal = new Terminal({ ...optionsOf(look), allowProposedApi: true, scrollback: 10_000 });
    this.#terminal = terminal;
    this.anchors = new TerminalBlockAnchors(terminal);
    terminal.loadAddon(this.#fit);
    terminal.open(place);
    terminal.parser.registerOscHandler(133, (payload) => {
      const blockId = readBlockStart(payload, this.#markerToken);
      if (blockId !== undefined) {
        this.anchors.noteCommandStart(blockId);
        onCommandStart(blockId);
      }
      return true;
    });
    // Programs asked these questions before and had their answers: now the shell would take them for typing.
    terminal.onData((data) => {
      if (this.#replays === 0) onInput(data);
    });
    terminal.onResize(({ cols, rows }) => onResize({ cols, rows }));
    terminal.attachCustomKeyEventHandler((event) => {
      if (event.type !== 'keydown' || !isWindowKey(event)) return true;
      if (event.code === 'KeyC' && terminal.hasSelection()) {
        copy(terminal.getSelection());
        event.preventDefault();
      }
      return false;
    });
    this.#sizes = new ResizeObserver(this.#fitToPlace);
    this.#sizes.observe(place);
    this.#fitToPlace();
  }

  get size(): TerminalSize {
    const { cols, rows } = this.#terminal;
    return { cols, rows };
  }

  /** Output of another shell follows. */
  begin(markerToken: string): void {
    this.#markerToken = markerToken;
  }

  write(chunk: string, replayed: boolean): void {
    if (!replayed) return this.#terminal.write(chunk);
    this.#replays += 1;
    this.#terminal.write(chunk, () => {
      this.#replays -= 1;
    });
  }

  clear(): void {
    this.#terminal.reset();
  }

  focus(): void {
    this.#terminal.focus();
  }

  setLook(look: TerminalLook): void {
    Object.assign(this.#terminal.options, optionsOf(look));
    this.#fitToPlace();
  }

  [Symbol.dispose](): void {
    this.#sizes.disconnect();
    this.anchors.dispose();
    this.#terminal.dispose();
  }

  // A place that is not on screen has no size, and the shell keeps the one it had.
  readonly #fitToPlace = (): void => {
    if (this.#place.clientWidth > 0 && this.#place.clientHeight > 0) this.#fit.fit();
  };
}

const optionsOf = ({ theme, font }: TerminalLook) => ({
  theme,
  fontFamily: font.family,
  fontSize: font.size,
  lineHeight: font.lineHeight,
});

// Terminals know no Control together with Shift, so these keys are the window's: copy, paste, and what moves panes.
const isWindowKey = ({ ctrlKey, shiftKey, metaKey }: KeyboardEvent): boolean => metaKey || (ctrlKey && shiftKey);
