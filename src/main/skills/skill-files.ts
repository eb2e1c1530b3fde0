/*
 * Lists and reads the files that belong to a skill folder, and describes a path by a signature
 * that can be compared later. The listing walks the folder breadth first and silently or with a
 * warning leaves out what it cannot accept. Reading takes a single path, judges the opened file by
 * similar rules and throws instead. The two share no state, so a file that was listed can still be
 * refused when it is read.
 */
import { constants, lstatSync, readdirSync, realpathSync, type Stats, statSync } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isPathWithin } from '../../shared/path-within.ts';
import { createLogger } from '../logging/logger.ts';
import { isSafeResourcePath, SKILL_DOCUMENT, SKILL_LIMITS, type SkillResource } from './skill-document.ts';

// The files that lie beside a skill in its folder. What is no plain file of its own, or leads out of the folder, is not
// part of the skill.

const log = createLogger('skills');

export const toSlashes = (path: string): string => path.split(sep).join('/');

export function listSkillResources(folder: string): SkillResource[] {
  const root = attempt(() => realpathSync(folder));
  if (root === undefined) return [];
  const found: SkillResource[] = [];
  // Real paths, so a link back to a folder that was already seen does not start the walk again,
  // and a file that two links lead to is listed once.
  const known = new Set([root]);
  const left = [{ path: root, depth: 0 }];
  let visited = 0;
  const isFull = () => found.length >= SKILL_LIMITS.resources || visited >= SKILL_LIMITS.visitedEntries;
  for (let next = left.shift(); next && !isFull(); next = left.shift()) {
    for (const name of attempt(() => readdirSync(next!.path)) ?? []) {
      if (isFull()) break;
      // Counted before the entry is judged, so folders and rejected files use up the allowance,
      // too.
      visited += 1;
      const entry = inspect(join(next.path, name));
      if (!entry || known.has(entry.path)) continue;
      if (!isPathWithin(root, entry.path)) {
        log.warn('skill resources: skipped %s — escapes %s', join(next.path, name), root);
        continue;
      }
      known.add(entry.path);
      if (entry.status.isDirectory()) {
        // The root has depth 0, so with a limit of 6 the folders of depth 0 to 5 are read and
        // those below them are not.
        if (next.depth + 1 < SKILL_LIMITS.resourceDepth) left.push({ path: entry.path, depth: next.depth + 1 });
      } else {
        const resource = resourceOf(root, entry.path, entry.status);
        if (resource) found.push(resource);
      }
    }
  }
  return found;
}

function attempt<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

const inspect = (path: string): { path: string; status: Stats } | undefined =>
  attempt(() => {
    const real = realpathSync(path);
    return { path: real, status: statSync(real) };
  });

function resourceOf(root: string, file: string, status: Stats): SkillResource | undefined {
  const path = toSlashes(relative(root, file));
  // A link count above 1 means that the same file has another name somewhere, perhaps outside the
  // folder, which its real path cannot show. The document itself is the body and no resource.
  if (!status.isFile() || status.nlink > 1 || path === SKILL_DOCUMENT) return undefined;
  if (!isSafeResourcePath(path)) {
    log.warn('skill resources: skipped an unsafe resource filename under %s', root);
    return undefined;
  }
  return status.size > SKILL_LIMITS.resourceBytes ? undefined : { path, bytes: status.size };
}

/** Judges the file that was opened, whatever lies in its place a moment later. */
export async function readSkillResource(
  folder: string,
  resourcePath: string,
): Promise<{ path: string; text: string; bytes: number }> {
  // The cause goes to the log; the caller gets the same message whether resolving or opening
  // failed.
  const notFound = (step: string) => (error: unknown) => {
    log.warn(`skill resources: ${step} failed: %s`, errorMessageOf(error));
    throw new Error(`resource not found: ${resourcePath}`);
  };
  const file = await realpath(join(folder, resourcePath)).catch(notFound('resolve'));
  if (!isPathWithin(folder, file)) throw new Error('skill resource escapes its skill directory');
  const path = toSlashes(relative(folder, file));
  if (path === SKILL_DOCUMENT) throw new Error('SKILL.md is the skill body, not a resource');
  // The path is already resolved, so a link in its last place means that it was exchanged since
  // then, and O_NOFOLLOW makes the open fail. O_NONBLOCK keeps the open from waiting at a named
  // pipe, which the check of the file type then refuses.
  const noFollow = process.platform === 'win32' ? 0 : constants.O_NOFOLLOW | constants.O_NONBLOCK;
  await using handle = await open(file, constants.O_RDONLY | noFollow).catch(notFound('open'));
  const status = await handle.stat();
  if (!status.isFile()) throw new Error('skill resource is not a regular file');
  if (status.nlink > 1) throw new Error('skill resource is a hardlink');
  const limit = SKILL_LIMITS.resourceBytes;
  if (status.size > limit) throw new Error(`skill resource exceeds ${limit} bytes`);
  const bytes = Buffer.alloc(status.size);
  const { bytesRead } = await handle.read(bytes, 0, status.size, 0);
  // Decodes just what was read: if the file has shrunk since its status was taken, the unused zero
  // bytes of the buffer stay out of the text.
  return { path, text: bytes.toString('utf8', 0, bytesRead), bytes: status.size };
}

/** Equal as long as nothing of a file or a folder has changed. */
export function signatureOf(path: string): string {
  const parts: string[] = [];
  const visit = (entry: string) => {
    // A link is described as itself and not followed, so links that form a circle cannot trap the
    // walk. A path that is missing throws to the caller.
    const { ino, size, mtimeMs, ctimeMs, ...status } = lstatSync(entry);
    parts.push([entry, ino, size, mtimeMs, ctimeMs].join(' '));
    if ((status.mode & constants.S_IFMT) !== constants.S_IFDIR) return;
    // Sorted, because the order in which a folder returns its names must not change the signature.
    for (const name of readdirSync(entry).toSorted()) visit(join(entry, name));
  };
  visit(path);
  return parts.join('\n');
}
