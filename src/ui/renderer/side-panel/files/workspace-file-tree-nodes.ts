/*
 * Turns folder listings and the files that the agent touched into one nested tree, filtered and
 * sorted. `TreeBuilder` keeps one node per path key in a flat map: listings fill it first, then
 * touched files and changes add to those nodes or create new ones with the folders above them.
 * Only `finish` links children to parents, after which `#select` sorts, counts and filters each
 * level. Files that lie in no open project go to a separate flat list.
 */
import { isPathWithin } from '../../../../shared/path-within.ts';
import { splitPath } from '../../chat/transcript/changes/file-name.tsx';
import { type FileChangeRow, fileKey, isChange } from '../../chat/transcript/changes/turn-changes.ts';
import type { TouchedFile } from './touched-files.ts';

export type TreeFilter = 'all' | 'changed' | 'touched';

export interface ListedEntry {
  name: string;
  path: string;
  type: string;
}

export interface FileTreeNode {
  name: string;
  path: string;
  type: string;
  children: FileTreeNode[];
  /** The agent touched it without changing it. */
  session: boolean;
  /** How many changed files lie below. */
  changedDescendants: number;
  /** It lies in no open project. */
  outside: boolean;
  file?: TouchedFile;
  change?: FileChangeRow;
}

export interface FileTreeSources {
  root: string | null;
  roots: readonly string[];
  /** What relative paths start from. */
  workspaceRoot?: string | undefined;
  childrenByPath: ReadonlyMap<string, readonly ListedEntry[]>;
  files: readonly TouchedFile[];
  changes: readonly FileChangeRow[];
  filter: TreeFilter;
  query: string;
}

export interface FileTree {
  nodes: FileTreeNode[];
  outsideNodes: FileTreeNode[];
}

/** The files of a project as far as they are listed, with those that the agent touched wherever they lie. */
export function buildWorkspaceFileTree(sources: FileTreeSources): FileTree {
  const builder = new TreeBuilder(sources);
  // Listed entries must come first: `#nodeAt` keeps a node that exists, so the listed type and
  // name win over the `file` type that `addTouched` would give.
  builder.addListed();
  builder.addTouched();
  return builder.finish();
}

class TreeBuilder {
  readonly #sources: FileTreeSources;
  readonly #root: string | undefined;
  readonly #base: string | undefined;
  readonly #nodes = new Map<string, FileTreeNode>();

  constructor(sources: FileTreeSources) {
    const { root, roots, workspaceRoot } = sources;
    this.#sources = sources;
    this.#root = root === null ? undefined : fileKey(root, undefined);
    // The base for relative paths is the first of these that is set: the given workspace root, the
    // first open root, the shown root.
    this.#base = workspaceRoot ?? roots[0] ?? root ?? undefined;
  }

  addListed(): void {
    for (const entries of this.#sources.childrenByPath.values()) {
      for (const { name, path, type } of entries) {
        const key = fileKey(path, undefined);
        if (this.#isShown(key)) this.#nodeAt(key, type, name);
      }
    }
  }

  addTouched(): void {
    const { files, changes } = this.#sources;
    const rows = new Map<string, { file?: TouchedFile; change?: FileChangeRow; session: boolean }>();
    // Different spellings of a path that lead to one key share a row, so a file and its change
    // meet here.
    const rowAt = (path: string) => {
      const key = fileKey(path, this.#base);
      const row = rows.get(key) ?? { session: false };
      rows.set(key, row);
      return row;
    };
    for (const file of files) {
      const row = rowAt(file.path);
      if (!isChange(file.operation)) row.session = true;
      // A file that changed gives way only to a later change. After modify and then read the
      // modify entry stays; after read and then modify the modify entry takes over.
      if (isChange(file.operation) || !row.file || !isChange(row.file.operation)) row.file = file;
    }
    for (const change of changes) rowAt(change.path).change = change;

    const roots = this.#sources.roots.map((root) => fileKey(root, undefined));
    for (const [path, row] of rows) {
      const outside = !roots.some((root) => isPathWithin(root, path));
      // A file in another open project is neither outside nor below the shown root, so it is left
      // out altogether.
      if (!outside && !this.#isShown(path)) continue;
      const node = this.#nodeAt(path, 'file');
      // A change without a touched file of its own can still bring one along.
      const file = row.file ?? (row.change?.file as TouchedFile | undefined);
      const change = row.change ?? (file && changeOf(path, file));
      Object.assign(node, { outside, session: row.session, ...(file && { file }), ...(change && { change }) });
      // Files outside get no folder nodes, which keeps their list flat.
      if (!outside) this.#addFoldersTo(path);
    }
  }

  finish(): FileTree {
    const top: FileTreeNode[] = [];
    const outside: FileTreeNode[] = [];
    for (const node of this.#nodes.values()) {
      if (node.outside) outside.push(node);
      else if (node.path !== this.#root) {
        const parent = this.#nodes.get(parentOf(node.path));
        // Direct children of the root go to the top level, as do nodes whose parent is unknown or
        // no directory. With root `/p`, `/p/src/a.ts` goes under `/p/src` and `/p/src` itself to
        // the top.
        const siblings = parent?.type === 'directory' && parent.path !== this.#root ? parent.children : top;
        siblings.push(node);
      }
    }
    return { nodes: this.#select(top), outsideNodes: this.#select(outside) };
  }

  #isShown(path: string): boolean {
    // With a null root nothing is shown in the tree, which leaves only the outside files.
    return this.#root !== undefined && isPathWithin(this.#root, path);
  }

  #nodeAt(path: string, type: string, name = splitPath(path).name): FileTreeNode {
    const known = this.#nodes.get(path);
    if (known) return known;
    const node = { name, path, type, children: [], session: false, changedDescendants: 0, outside: false };
    this.#nodes.set(path, node);
    return node;
  }

  #addFoldersTo(path: string): void {
    // Climbs until it meets the root or leaves it. For root `/p` and `/p/a/b/c.ts` it adds
    // `/p/a/b` and then `/p/a`.
    for (let folder = parentOf(path); folder !== this.#root && this.#isShown(folder); folder = parentOf(folder)) {
      this.#nodeAt(folder, 'directory');
    }
  }

  /** What passes the filter, folders first. A folder counts also the changes that the filter leaves out. */
  #select(nodes: FileTreeNode[]): FileTreeNode[] {
    const { filter, query } = this.#sources;
    const words = query.trim().toLowerCase();
    const sorted = nodes.toSorted(
      (a, b) => Number(b.type === 'directory') - Number(a.type === 'directory') || a.name.localeCompare(b.name) || 0,
    );
    return sorted.filter((node) => {
      const all = node.children;
      // Children are filtered before their folder is judged, because a folder stays as soon as
      // anything below it stays.
      node.children = this.#select(all);
      // The sum runs over the unfiltered children, whose own counts the recursion has just set.
      // Two changed files beside a subfolder that counts 3 give 5, even if the query hides some of
      // them.
      node.changedDescendants = all.reduce((sum, child) => sum + (child.change ? 1 : child.changedDescendants), 0);
      if (node.children.length > 0) return true;
      // A folder with nothing left below it appears only when neither filter nor query narrows the
      // tree.
      if (node.type === 'directory') return filter === 'all' && words === '';
      return node.type === 'file' && passes(node, filter) && names(node, words);
    });
  }
}

function passes({ change, session }: FileTreeNode, filter: TreeFilter): boolean {
  if (filter === 'all') return true;
  return filter === 'changed' ? change !== undefined : session;
}

/**
 * The query also matches the label and the name of the tool that touched the file, not just name
 * and path.
 */
function names({ name, path, file }: FileTreeNode, words: string): boolean {
  return (
    words === '' || [name, path, file?.label, file?.sourceLabel].some((text) => text?.toLowerCase().includes(words))
  );
}

function changeOf(path: string, file: TouchedFile): FileChangeRow | undefined {
  const { operation } = file;
  if (!isChange(operation)) return undefined;
  // The zeros are placeholders; `countsKnown` tells that no lines were counted.
  const counts = { added: 0, removed: 0, countsKnown: false };
  return { path, displayPath: file.path, operation, ...counts, latest: false, file };
}

/**
 * `/a/b` gives `/a`; for `/a` the slice is empty, so it gives `/`.
 */
export const parentOf = (path: string): string => path.slice(0, path.lastIndexOf('/')) || '/';

/** Every file of a tree, from top to bottom. */
export const filesOf = (nodes: readonly FileTreeNode[]): FileTreeNode[] =>
  nodes.flatMap((node) => (node.type === 'file' ? [node] : filesOf(node.children)));
