/*
 * Builds the list of changed files by giving every path a normalised key and joining the sources
 * on it. Calls come first and take their line counts from diffs with the same key; reviewed files
 * then replace rows in place or are added at the end. The totals are summed from the reviewed
 * files alone, while the full list also holds earlier changes. All lookups depend on fileKey being
 * used with the same root throughout.
 */
import type { TurnReview, TurnReviewFile } from '../../../../../contract/types/chat.ts';
import { countLineChanges } from '../../../../../shared/line-changes.ts';

// What the agent did to files, from the three that know of it: the calls of the conversation, the changes that the side
// panel shows, and the main process's review of the latest turn, which wins.
const CHANGE_OPERATIONS = ['create', 'write', 'modify', 'delete', 'move'] as const;
export type ChangeOperation = (typeof CHANGE_OPERATIONS)[number];

export interface FileOperation {
  path: string;
  /**
   * Free text: values outside the change operations, such as 'read', are sorted out by isChange.
   */
  operation: string;
}

export interface PreviewTarget {
  id: string;
  kind: string;
  path: string;
  title: string;
  sourceLabel: string;
  createdOrder: number;
  canOpenExternal: boolean;
  inlineText?: string;
  diff?: { hunks: readonly { oldText: string; newText: string }[]; truncated: boolean };
}

export interface FileChangeRow {
  /** Absolute where the root is known: the same file has one row, however it was named. */
  path: string;
  displayPath: string;
  operation: ChangeOperation;
  added: number;
  removed: number;
  /**
   * False means that added and removed may be incomplete, and also that no diff was found, where
   * both are 0.
   */
  countsKnown: boolean;
  latest: boolean;
  file?: FileOperation | undefined;
  review?: TurnReviewFile;
  turnId?: string;
}

export interface TurnChanges {
  workspaceRoot: string | undefined;
  latestFiles: readonly FileChangeRow[];
  changedFiles: readonly FileChangeRow[];
  /** Files that were only read. */
  sessionFiles: readonly FileOperation[];
  review: TurnReview | undefined;
  added: number;
  removed: number;
  countsKnown: boolean;
}

export interface TurnChangeSources {
  files: readonly FileOperation[];
  targets: readonly PreviewTarget[];
  workspaceRoot?: string | undefined;
  review?: TurnReview | undefined;
}

export const isChange = (operation: string): operation is ChangeOperation =>
  (CHANGE_OPERATIONS as readonly string[]).includes(operation);

export function buildTurnChanges({ files, targets, workspaceRoot, review }: TurnChangeSources): TurnChanges {
  // The review's paths belong to its own root, so that root is used for every source when a review
  // exists.
  const root = review?.workspaceRoot ?? workspaceRoot;
  // If several diff targets share a key, the last one wins.
  const diffs = new Map(
    targets.flatMap(({ kind, path, diff }) => (kind === 'diff' && diff ? [[fileKey(path, root), diff]] : [])),
  );
  const rows = new Map<string, FileChangeRow>();
  const sessionFiles = new Map<string, FileOperation>();

  for (const file of files) {
    const path = fileKey(file.path, root);
    const { operation } = file;
    if (!isChange(operation)) {
      sessionFiles.set(path, file);
      continue;
    }
    const counts = countDiff(diffs.get(path));
    // A later change to the same file replaces the row, but a Map keeps the key's first position,
    // so files stay in the order they were first changed.
    rows.set(path, { path, displayPath: pathUnder(root, path), operation, ...counts, latest: false, file });
  }

  const latestFiles = (review?.files ?? []).map((file): FileChangeRow => {
    const path = fileKey(file.path, root);
    // Keeps the call's record for the row. Its "move" is preferred to the review's operation;
    // otherwise the review decides.
    const known = rows.get(path)?.file;
    const { added, removed, countsKnown } = file;
    return {
      path,
      displayPath: file.path,
      operation: known?.operation === 'move' ? 'move' : file.operation,
      ...{ added, removed, countsKnown },
      latest: true,
      file: known,
      review: file,
      turnId: review!.turnId,
    };
  });
  // Overwrites the rows built from calls, so counts from the review replace those from diffs.
  // Reviewed files without such a row go to the end.
  for (const row of latestFiles) rows.set(row.path, row);

  // Without reviewed files both totals are 0 and countsKnown is true, as every() holds for an
  // empty list.
  const sum = (side: 'added' | 'removed') => latestFiles.reduce((total, row) => total + row[side], 0);
  return {
    workspaceRoot: root,
    latestFiles,
    changedFiles: [...rows.values()],
    sessionFiles: [...sessionFiles.values()],
    review,
    added: sum('added'),
    removed: sum('removed'),
    countsKnown: latestFiles.every((row) => row.countsKnown),
  };
}

/**
 * Counts are known only if there is a diff, it is not truncated and each hunk was counted exactly.
 */
function countDiff(diff: PreviewTarget['diff']): Pick<FileChangeRow, 'added' | 'removed' | 'countsKnown'> {
  const counts = (diff?.hunks ?? []).map(({ oldText, newText }) => countLineChanges(oldText, newText));
  return {
    added: counts.reduce((total, { added }) => total + added, 0),
    removed: counts.reduce((total, { removed }) => total + removed, 0),
    countsKnown: diff !== undefined && !diff.truncated && counts.every(({ exact }) => exact),
  };
}

/**
 * Accepts '/a', '~/a', 'C:\a', 'C:/a' and paths that begin with two backslashes; others are joined
 * to the root.
 */
const isAbsolute = (path: string) => /^(?:\/|~|[A-Za-z]:[\\/]|\\\\)/.test(path);

/**
 * Resolves a path as text, without touching the disk: 'src/../c.ts' under '/w' becomes
 * '/w/src/../c.ts' and then '/w/c.ts'. Letter case is kept, so paths that differ in case get
 * separate rows.
 */
export function fileKey(path: string, root: string | undefined): string {
  const whole = (isAbsolute(path) || !root ? path : `${root}/${path}`).replaceAll('\\', '/');
  const segments: string[] = [];
  for (const segment of whole.split('/').slice(1)) {
    if (segment === '..') segments.pop();
    else if (segment !== '' && segment !== '.') segments.push(segment);
  }
  // The part before the first slash, empty for '/w/a' and 'C:' for a drive. It stays outside the
  // segments, so '..' cannot remove it.
  const start = whole.split('/', 1)[0]!;
  return [start, ...segments].join('/');
}

function pathUnder(root: string | undefined, key: string): string {
  // The closing slash stops '/w' from matching '/work/a.ts'. The root goes through fileKey too,
  // since the key it is compared with is already normalised.
  const base = root && `${fileKey(root, undefined)}/`;
  return base && key.startsWith(base) ? key.slice(base.length) : key;
}
