/*
 * Lists one folder of a project for display. The scope guard first yields two paths: the real one
 * is read from disk, the resolved one is shown. Entries are then filtered, limited, classified and
 * sorted, and links are marked by whether they surely stay within the project. Failures come back
 * as values, with home paths redacted from system messages.
 */
import type { Stats } from 'node:fs';
import { lstat, opendir, readlink, realpath, stat } from 'node:fs/promises';
import { join, relative, resolve, sep } from 'node:path';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isPathWithin } from '../../../shared/path-within.ts';
import { redactHomePathsInText } from '../../permissions/dlp/home-paths.ts';
import { createFileMatchers } from '../../shell-analysis/paths/file-admission.ts';
import { isForeignLinkTarget } from '../../workspace/path-form.ts';
import { fileFailure, guardPreviewReadScope } from '../../workspace/read-scope.ts';

const MAX_ENTRIES = 1_000;

export interface FolderList {
  path: string;
  entries: WorkspaceEntry[];
  truncated: boolean;
  /** Files and folders that are kept from view. */
  hidden: number;
}

export type ListedFolder = ({ ok: true } & FolderList) | { ok: false; error: string; message: string; path?: string };

export async function listFolder(folder: string, roots: readonly string[]): Promise<ListedFolder> {
  const scope = await guardPreviewReadScope(folder, roots);
  if (!scope.ok) return { ok: false, error: scope.error, message: `scope guard rejected: ${scope.error}` };
  const { resolved: path, realPath } = scope;
  try {
    if (!(await stat(realPath)).isDirectory())
      return { ok: false, error: 'not-a-dir', path, message: 'not a directory' };
    return { ok: true, path, ...(await readEntries(path, realPath, await realRootOf(realPath, roots))) };
  } catch (error) {
    return { ok: false, error: fileFailure(error), path, message: redactHomePathsInText(errorMessageOf(error)) };
  }
}

async function readEntries(
  path: string,
  realPath: string,
  root: string | undefined,
): Promise<Omit<FolderList, 'path'>> {
  const { admissionDenied } = createFileMatchers();
  const entries: WorkspaceEntry[] = [];
  let hidden = 0;
  let truncated = false;
  for await (const entry of await opendir(realPath)) {
    const own = join(realPath, entry.name);
    // Judged before anything else, so a hidden entry takes no place in the limit. Counting ends
    // with the loop, so a truncated list may have more hidden entries than it reports.
    if (admissionDenied(own) !== null) {
      hidden += 1;
      continue;
    }
    // Exactly 1000 entries are not truncated; one more admitted entry is needed. Sorting comes
    // later, so the reading order of the folder decides which ones are kept.
    if (entries.length === MAX_ENTRIES) {
      truncated = true;
      break;
    }
    // lstat describes the link itself, not its target. An entry that vanished since the folder was
    // read is skipped, as are sockets and other special files, and neither counts as hidden.
    const status = await lstat(own).catch(() => undefined);
    const type = status && kindOf(status);
    if (!type) continue;
    const { size, mtimeMs, birthtimeMs } = status;
    const shown = { name: entry.name, path: join(path, entry.name), type, size, mtimeMs, birthtimeMs };
    entries.push(type === 'link' ? { ...shown, outside: !(await staysInside(own, realPath, root)) } : shown);
  }
  const isFolder = ({ type }: WorkspaceEntry) => Number(type === 'directory');
  entries.sort((a, b) => isFolder(b) - isFolder(a) || a.name.localeCompare(b.name));
  return { entries, truncated, hidden };
}

function kindOf(status: Stats): WorkspaceEntry['type'] | undefined {
  if (status.isSymbolicLink()) return 'link';
  if (status.isDirectory()) return 'directory';
  return status.isFile() ? 'file' : undefined;
}

async function realRootOf(realPath: string, roots: readonly string[]): Promise<string | undefined> {
  // A root that cannot be resolved is passed over and does not spoil the listing for the others.
  const real = await Promise.all(roots.map((root) => realpath(root).catch(() => undefined)));
  return real.find((root) => root !== undefined && isPathWithin(root, realPath));
}

/** Only what is certain counts: a link that leads to another link is outside. */
async function staysInside(link: string, folder: string, root: string | undefined): Promise<boolean> {
  if (root === undefined) return false;
  try {
    const text = await readlink(link);
    const target = resolve(folder, text);
    // The raw text is tested too, because resolving can hide a server: on POSIX systems
    // '//server/share' becomes '/server/share'.
    if (isForeignLinkTarget(text) || isForeignLinkTarget(target) || !isPathWithin(root, target)) return false;
    let at = root;
    // Walks from the root down to the target and stops at the first link. For chain.ts, which
    // points to web/inside/reader.ts, the step 'inside' is a link, so the answer is false. A
    // missing target makes lstat throw and ends the same way.
    for (const name of relative(root, target).split(sep).filter(Boolean)) {
      at = join(at, name);
      if ((await lstat(at)).isSymbolicLink()) return false;
    }
    return true;
  } catch {
    return false;
  }
}
