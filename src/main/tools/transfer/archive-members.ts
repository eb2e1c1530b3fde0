import { pathKey } from '../../workspace/canonical-path.ts';
import { invalidArchive } from './tar-header.ts';
import { TransferError } from './transfer-error.ts';
import type { TransferLimits } from './transfer-limits.ts';

/** The path of a member below the new folder; empty for that folder itself. */
export function archiveMemberPath(
  path: string,
  isDirectory: boolean,
  { maxDepth, maxRelativePathBytes }: TransferLimits,
): string {
  // oxlint-disable-next-line no-control-regex
  if (path.startsWith('/') || /[\0-\x1f\x7f-\x9f\ufffd\\:]/.test(path)) {
    throw invalidArchive('Archive member has an unsupported path');
  }
  let member = path.replace(/^(?:\.\/)+/, '');
  if (isDirectory) {
    if (member === '' || member === '.') return '';
    member = member.replace(/\/$/, '');
  }
  const names = member.split('/');
  // Some systems drop what stands at the end of a name, and then it is another one.
  if (names.some((name) => name === '' || /[. ]$/.test(name))) {
    throw invalidArchive('Archive member has an aliased or traversing path');
  }
  if (names.length > maxDepth || Buffer.byteLength(member) > maxRelativePathBytes) {
    throw new TransferError('limit-exceeded', 'Archive member path limit exceeded');
  }
  return member;
}

interface Member {
  /** An implicit one is a folder that no member has named yet. */
  readonly kind: 'file' | 'directory' | 'implicit';
  readonly spelling: string;
}

/** Two members that would meet in one file, here or where the folder is taken later, are an error. */
export class ArchiveMembers {
  readonly #members = new Map<string, Member>();

  register(path: string, isDirectory: boolean): void {
    const key = keyOf(path);
    const known = this.#members.get(key);
    if (known && !(known.kind === 'implicit' && isDirectory && known.spelling === path)) {
      throw invalidArchive('Archive contains duplicate or colliding member paths');
    }
    for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
      const parent = path.slice(0, end);
      const there = this.#members.get(keyOf(parent));
      if (there && (there.kind === 'file' || there.spelling !== parent)) {
        throw invalidArchive('Archive member traverses a file or aliased directory');
      }
      if (!there) this.#members.set(keyOf(parent), { kind: 'implicit', spelling: parent });
    }
    this.#members.set(key, { kind: isDirectory ? 'directory' : 'file', spelling: path });
  }
}

const keyOf = (path: string): string => pathKey(path.normalize('NFC'));
