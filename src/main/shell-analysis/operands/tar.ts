/**
 * Judges tar calls by their options in two independent ways. parseTarListInvocation accepts only
 * calls made of options it knows and gives null at the first other one; paths and indices are
 * pushed together, so both arrays line up. tarWritesArchive searches the words for an option that
 * creates or changes an archive.
 */
export interface TarListing {
  archivePaths: string[];
  archiveArgIndices: number[];
}

const LONG_FLAGS = new Set(['--verbose', '--gzip', '--gunzip', '--ungzip', '--bzip2', '--xz', '--zstd', '--full-time']);

/** A call that only lists local archives; nothing for every other. */
export function parseTarListInvocation(argv: readonly string[]): TarListing | null {
  const listing: TarListing = { archivePaths: [], archiveArgIndices: [] };
  let lists = false;
  const archive = (path: string | undefined, index: number): boolean => {
    // tar takes a name with ":" as an archive on another host.
    if (!path || path.includes(':')) return false;
    listing.archivePaths.push(path);
    listing.archiveArgIndices.push(index);
    return true;
  };
  for (let i = 1; i < argv.length && argv[i] !== '--'; i++) {
    const word = argv[i]!;
    if (word.startsWith('--')) {
      if (word === '--list') lists = true;
      else if (word === '--file') {
        if (!archive(argv[++i], i)) return null;
      } else if (word.startsWith('--file=')) {
        if (!archive(word.slice('--file='.length), i)) return null;
      } else if (!LONG_FLAGS.has(word)) return null;
      continue;
    }
    const isOldStyle = i === 1 && !word.startsWith('-');
    if (!isOldStyle && (!word.startsWith('-') || word === '-')) continue;
    // Moves apart from i, because the letters of this word are still being read.
    let valueAt = i;
    for (let at = isOldStyle ? 0 : 1; at < word.length; at++) {
      if (word[at] === 't') lists = true;
      else if (word[at] === 'f') {
        const attached = isOldStyle ? '' : word.slice(at + 1);
        if (!archive(attached || argv[++valueAt], valueAt)) return null;
        // With a dash the rest of the word is the file name, as in "-tfa.tar". In the old style
        // the letters go on, as in "tar ftv a.tar".
        if (!isOldStyle) break;
      } else if (!'vzjJ'.includes(word[at]!)) return null;
    }
    i = valueAt;
  }
  return lists && listing.archivePaths.length > 0 ? listing : null;
}

/** The call makes or changes its archive instead of reading it. */
export function tarWritesArchive(argv: readonly (string | undefined)[]): boolean {
  return argv.some((word, i) => {
    if (i === 0 || !word) return false;
    if (word.startsWith('--')) {
      const changes = ['--create', '--append', '--update', '--concatenate', '--catenate', '--delete'];
      // Shortened names count too: "--app" fits "--append".
      return word.length > 3 && changes.some((option) => option.startsWith(word));
    }
    const letters = i === 1 || word.startsWith('-') ? /^-?([A-Za-z]*)/.exec(word)![1]! : '';
    // Letters behind "f" belong to a file name, so "-tfcar" does not count as "c". In a first word
    // without a dash they are still options: "tar fc a.tar" creates.
    return /[cruA]/.test(letters.split('f')[0]!) || (i === 1 && !word.startsWith('-') && /[cruA]/.test(letters));
  });
}
