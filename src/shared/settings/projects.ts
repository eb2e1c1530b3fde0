/*
 * Cleans up the remembered project lists, selection, labels and last views. Everything that names
 * a folder passes through rootKeyOf, which decides both whether a root is valid and which roots
 * are the same. Lists and the selection keep the trimmed spelling of the root, while labels and
 * views are stored under its key.
 */
import { isRecord } from '../is-record.ts';
import { isAbsoluteHostPath, parseTabId } from '../main-layout.ts';
import { projectRootKey } from '../project-names.ts';
import { isViewKey } from '../view-key.ts';
import type { Warn } from './keep-valid.ts';

// What the window remembers of projects. One folder can be spelt in several ways, so roots count as the same by their key.

export type ProjectSelection = { kind: 'root'; root: string } | { kind: 'all' };

export interface LastView {
  view: string;
  /** The tab that was shown in that view. */
  surface?: string;
}

export const MAX_RECENT_PROJECT_ROOTS = 10;
const MAX_PROJECT_LABEL_LENGTH = 200;
const MAX_PROJECT_ROOTS = 500;
const MAX_LAST_VIEWS = 100;

/**
 * Undefined means that the value is no root. The check for an absolute path is made on the key,
 * not on the text as it was written.
 */
function rootKeyOf(root: unknown): string | undefined {
  const key = typeof root === 'string' && root.length <= 4096 ? projectRootKey(root) : undefined;
  return key !== undefined && isAbsoluteHostPath(key) ? key : undefined;
}

export function normalizeProjectRootList(stored: readonly unknown[], limit: number = MAX_PROJECT_ROOTS): string[] {
  const roots = new Map<string, string>();
  for (const root of stored) {
    const key = rootKeyOf(root);
    // The first spelling of a folder wins and keeps its place. The cast holds because only a
    // string has a key.
    if (key !== undefined && !roots.has(key)) roots.set(key, (root as string).trim());
  }
  return [...roots.values()].slice(0, limit);
}

/**
 * A missing limit falls back to the default of 500. Undefined says that no list was stored, which
 * differs from an empty one.
 */
const listOrNothing = (limit?: number) => (stored: unknown) =>
  Array.isArray(stored) ? normalizeProjectRootList(stored, limit) : undefined;

export const normalizeRecentProjectRoots = listOrNothing(MAX_RECENT_PROJECT_ROOTS);
export const normalizeExpandedProjectRoots = listOrNothing();

export function normalizeProjectSelection(stored: unknown): ProjectSelection | undefined {
  if (!isRecord(stored)) return undefined;
  if (stored.kind === 'all') return { kind: 'all' };
  return stored.kind === 'root' && rootKeyOf(stored.root)
    ? { kind: 'root', root: (stored.root as string).trim() }
    : undefined;
}

export function normalizeProjectLabels(stored: unknown): Record<string, string> {
  if (!isRecord(stored)) return {};
  const labels = Object.entries(stored).flatMap(([root, label]) => {
    // If two spellings share a key, the label that comes later wins.
    const key = rootKeyOf(root);
    const text = typeof label === 'string' ? label.trim().slice(0, MAX_PROJECT_LABEL_LENGTH) : '';
    return key !== undefined && text !== '' ? [[key, text] as const] : [];
  });
  return Object.fromEntries(labels.slice(0, MAX_PROJECT_ROOTS));
}

export function normalizeLastViewByProject(stored: unknown, warn: Warn): Record<string, LastView> | undefined {
  if (!isRecord(stored)) return undefined;
  const views = new Map<string, LastView>();
  for (const [root, value] of Object.entries(stored)) {
    const key = rootKeyOf(root);
    const view = parseLastView(value);
    // Once 100 roots are held, new ones are refused, but a root already held can still take a
    // later view.
    if (key !== undefined && view && (views.has(key) || views.size < MAX_LAST_VIEWS)) views.set(key, view);
  }
  // A repeated root counts as dropped: five entries, one malformed and two for the same folder,
  // leave three views and report 2.
  const dropped = Object.keys(stored).length - views.size;
  if (dropped > 0) {
    const entries = dropped === 1 ? 'entry' : 'entries';
    warn(
      `system.lastViewByProject dropped ${dropped} ${entries} (not a place, a repeated root, or over ${MAX_LAST_VIEWS})`,
    );
  }
  return Object.fromEntries(views);
}

function parseLastView(value: unknown): LastView | undefined {
  if (!isRecord(value) || typeof value.view !== 'string' || !isViewKey(value.view)) return undefined;
  const { view, surface } = value;
  if (surface === undefined) return { view };
  // A surface that is no tab id drops the whole view, not just the tab.
  return typeof surface === 'string' && parseTabId(surface) ? { view, surface } : undefined;
}
