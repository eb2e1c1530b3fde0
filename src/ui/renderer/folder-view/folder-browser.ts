import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { Emitter } from '../../../shared/event.ts';
import { type FolderAction, type FolderState, type Listing, openFolder, reduceFolder } from './folder-state.ts';

interface BrowserNeeds {
  listDir: (dir: string) => Promise<Listing>;
  /** Tells where the view stands, so that it can be opened there again. */
  onMoved: (place: { path: string; selection: string | null }) => void;
}

export interface FolderBrowserState extends FolderState {
  focusedPath: string | undefined;
  /** New when the keyboard has moved the focus itself. */
  focusMoves: number;
}

// Walks through a project's folders. Each column is listed when it opens, on its own: one that fails holds up no other.
export class FolderBrowser {
  readonly #needs: BrowserNeeds;
  readonly #changed = new Emitter<void>();
  /** Where to go as soon as the folders on the way are listed. */
  #target: { path: string; takesFocus: boolean } | undefined;
  /** The folder whose first row the keyboard wants. */
  #entering: string | undefined;
  #state: FolderBrowserState;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): FolderBrowserState => this.#state;

  constructor(root: string, needs: BrowserNeeds) {
    this.#needs = needs;
    this.#state = { ...openFolder(root), focusedPath: undefined, focusMoves: 0 };
    void this.#list(root);
  }

  /** The file that is chosen, if the last choice is one. */
  get chosenFile(): WorkspaceEntry | undefined {
    const last = this.#state.selected.at(-1);
    return last?.type === 'file' ? last : undefined;
  }

  select = (column: number, entry: WorkspaceEntry): void => {
    if (entry.type === 'link') return;
    this.#target = undefined;
    this.#choose(column, entry);
  };

  retry = (dir: string): void => {
    this.#reduce({ type: 'retry', dir });
    void this.#list(dir);
  };

  /** Closes what lies to the right of a column. */
  truncate = (column: number): void => this.#reduce({ type: 'truncate', column });

  focusRow = (path: string): void => {
    if (path !== this.#state.focusedPath) this.#change({ focusedPath: path });
  };

  /** Opens the folders that lead to a path and chooses it. */
  reveal = (path: string, { takesFocus = true } = {}): void => {
    this.truncate(0);
    this.#target = { path, takesFocus };
    this.#continue(this.#state.columns[0]!.dir);
  };

  /** Answers whether the key meant something here. */
  press = (key: string, columnIndex: number, entry: WorkspaceEntry): boolean => {
    const { columns, selected } = this.#state;
    const entries = columns[columnIndex]?.entries ?? [];
    const row = entries.findIndex(({ path }) => path === entry.path);
    const rows: Record<string, number> = { ArrowUp: row - 1, ArrowDown: row + 1, Home: 0, End: entries.length - 1 };
    if (key in rows) {
      this.#moveTo(entries[rows[key]!]?.path);
      return true;
    }
    if (key === 'ArrowLeft') {
      this.#moveTo(selected[columnIndex - 1]?.path);
      return true;
    }
    if (key === 'ArrowRight' && entry.type !== 'directory') return false;
    if (key !== 'ArrowRight' && key !== 'Enter' && key !== ' ') return false;
    if (selected[columnIndex]?.path !== entry.path) this.select(columnIndex, entry);
    if (key === 'ArrowRight') this.#enter(entry.path);
    return true;
  };

  #enter(dir: string): void {
    const column = this.#state.columns.find((open) => open.dir === dir);
    if (column?.status === 'loading') this.#entering = dir;
    else this.#moveTo(column?.entries[0]?.path);
  }

  #moveTo(path: string | undefined): void {
    if (path) this.#change({ focusedPath: path, focusMoves: this.#state.focusMoves + 1 });
  }

  #choose(column: number, entry: WorkspaceEntry): void {
    this.#reduce({ type: 'select', column, entry });
    if (entry.type === 'directory') void this.#list(entry.path);
    const { columns } = this.#state;
    this.#needs.onMoved({ path: columns.at(-1)!.dir, selection: entry.type === 'file' ? entry.path : null });
  }

  async #list(dir: string): Promise<void> {
    const result = await this.#needs.listDir(dir).catch((): Listing => ({ ok: false, error: 'read-failed' }));
    this.#reduce({ type: 'loaded', dir, result });
    this.#continue(dir);
    if (this.#entering !== dir) return;
    this.#entering = undefined;
    this.#enter(dir);
  }

  /** The next step towards the target, once the last column is listed. */
  #continue(dir: string): void {
    if (!this.#target) return;
    const { path: target, takesFocus } = this.#target;
    const { columns } = this.#state;
    const last = columns.length - 1;
    if (columns[last]?.dir !== dir || columns[last].status === 'loading') return;
    const next = columns[last].entries.find(
      ({ path, type }) => path === target || (type === 'directory' && isBelow(target, path)),
    );
    if (!next || next.path === target) this.#target = undefined;
    if (!next || next.type === 'link') return;
    this.#choose(last, next);
    if (next.path !== target) return;
    if (takesFocus) this.#moveTo(target);
    else this.focusRow(target);
  }

  #reduce(action: FolderAction): void {
    const { columns, selected, locked } = this.#state;
    this.#change(reduceFolder({ columns, selected, locked }, action));
  }

  #change(change: Partial<FolderBrowserState>): void {
    this.#state = { ...this.#state, ...change };
    this.#changed.fire();
  }
}

const isBelow = (path: string, folder: string): boolean =>
  path.startsWith(folder) && /[/\\]/.test(path.charAt(folder.length));
