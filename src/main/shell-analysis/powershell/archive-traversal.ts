// Whether an archiver reads whole folders. PowerShell hands over words, some of which nobody knows in advance.
import type { PowerShellElement } from './elements.ts';
import { isPowerShellParameterPrefix, nativeWord } from './elements.ts';

/**
 * "none" says that no folder is read, "undecidable" that the words leave it open. Callers must not
 * treat the two alike.
 */
export type ArchiveTraversal = 'definite' | 'none' | 'undecidable';

const list = (text: string): readonly string[] => text.trim().split(/\s+/);

const CREATING_LETTERS = 'cru';
const OTHER_LETTERS = 'txAd';
const VALUE_LETTERS = 'bCfFgHIKLNTVX';
const CREATING = new Set(['create', 'append', 'update']);
const OTHER = new Set(list('list extract get diff compare delete catenate concatenate'));
/**
 * Needed in full, not only the options that matter here: an abbreviation counts only if a single
 * name in this list begins with it.
 */
const tarLongOptions = list(`
  absolute-names acls add-file after-date anchored append atime-preserve auto-compress backup block-number blocking-factor
  catenate check-device check-links checkpoint checkpoint-action clamp-mtime compare compress concatenate confirmation
  create delay-directory-restore delete dereference diff directory exclude exclude-backups exclude-caches
  exclude-caches-all exclude-caches-under exclude-from exclude-ignore exclude-ignore-recursive exclude-tag exclude-tag-all
  exclude-tag-under exclude-vcs exclude-vcs-ignores extract file files-from force-local format full-time get gnu group
  group-map gunzip gzip hard-dereference help hole-detection ignore-case ignore-command-error ignore-failed-read
  ignore-zeros incremental index-file info-script interactive keep-directory-symlink keep-newer-files keep-old-files label
  level list listed-incremental lzip lzma lzop mode mtime multi-volume new-volume-script newer newer-mtime no-acls
  no-anchored no-auto-compress no-check-device no-delay-directory-restore no-ignore-case no-ignore-command-error no-null
  no-overwrite-dir no-quote-chars no-recursion no-same-owner no-same-permissions no-seek no-selinux no-unquote
  no-verbatim-files-from no-wildcards no-wildcards-match-slash no-xattrs none null numeric-owner occurrence old-archive
  oldgnu one-file-system one-top-level overwrite overwrite-dir owner owner-map pax pax-option portability posix
  preserve-order preserve-permissions quote-chars quoting-style raw read-full-records record-size recursion
  recursive-unlink remove-files replace restrict rmt-command rsh-command same-order same-owner same-permissions seek
  selinux show-defaults show-omitted-dirs show-snapshot-field-ranges show-stored-names show-transformed-names
  skip-old-files sort sparse sparse-version star starting-file strip-components suffix tape-length test-label to-command
  to-stdout totals touch transform uncompress ungzip unlink-first unquote update usage use-compress-program ustar utc
  verbose verbatim-files-from verify version volno-file warning wildcards wildcards-match-slash xattrs xattrs-exclude
  xattrs-include xform xz zstd`);
/**
 * Long options whose value may be the next word. That word must not be read as an option or a
 * mode.
 */
const VALUED = new Set(
  list(`add-file after-date blocking-factor directory exclude exclude-from exclude-ignore exclude-ignore-recursive
    exclude-tag exclude-tag-all exclude-tag-under file files-from format group group-map index-file info-script label level
    listed-incremental mode mtime new-volume-script newer newer-mtime owner owner-map pax-option quote-chars quoting-style
    record-size rmt-command rsh-command sort sparse-version starting-file strip-components suffix tape-length to-command
    transform use-compress-program volno-file warning xattrs-exclude xattrs-include xform`),
);

/** Behind a letter that takes a value, the rest of the word is that value. */
function clusterClass(letters: string, isOldForm = false): ArchiveTraversal | undefined {
  // The first telling letter decides. In "-czf" that is c. In "-fc" the f ends the search, since c
  // is its value, while the old form "fc" goes on to c and is definite.
  for (const letter of letters) {
    if (CREATING_LETTERS.includes(letter)) return 'definite';
    if (OTHER_LETTERS.includes(letter)) return 'none';
    // without a dash the values follow as words of their own
    if (VALUE_LETTERS.includes(letter) && !isOldForm) return undefined;
  }
  return undefined;
}

/**
 * Goes through the words in order and returns at the first mode that is certain. Words that cannot
 * be read only set a flag, because a later "-c" still settles the matter.
 */
export function classifyTarTraversal(words: readonly PowerShellElement[]): ArchiveTraversal {
  let isUndecidable = false;
  // What the previous word says about this one: "known" means it is that option's value, "maybe"
  // that an option not recognised could have taken it.
  let expects: 'none' | 'known' | 'maybe' = 'none';
  for (const [index, element] of words.entries()) {
    const before = expects;
    expects = 'none';
    const word = nativeWord(element);
    // Checked before the skip below, so even an option's value leaves the answer open when nobody
    // knows it: it could expand to something else.
    if (word === undefined) {
      isUndecidable = true;
      continue;
    }
    if (before === 'known') continue;
    let found: ArchiveTraversal | undefined;
    if (word.startsWith('--')) {
      const given = word.slice(2).split('=', 1)[0]!.toLowerCase();
      const candidates = given === '' ? [] : tarLongOptions.filter((name) => name.startsWith(given));
      // A full name wins over longer ones, as "exclude" does over "exclude-from". Otherwise "--cr"
      // fits only create and is definite, while "--ex" fits extract and the exclude options and
      // stays open.
      const name = tarLongOptions.includes(given) ? given : candidates.length === 1 ? candidates[0]! : undefined;
      if (name === undefined) {
        isUndecidable = true;
        if (!word.includes('=')) expects = 'maybe';
        continue;
      }
      if (CREATING.has(name)) found = 'definite';
      else if (OTHER.has(name)) found = 'none';
      else if (VALUED.has(name) && !word.includes('=')) expects = 'known';
    } else if (word.startsWith('-') && word !== '-') {
      found = clusterClass(word.slice(1));
      // In "-vf" the last letter wants a value, so the next word is skipped even if it looks like
      // "-c".
      if (!found && VALUE_LETTERS.includes(word.at(-1)!)) expects = 'known';
    } else if (index === 0) found = clusterClass(word, true);
    // After "--ex", the word "-x" may be a value and proves nothing. A creating mode in that place
    // still returns "definite", the more cautious reading.
    if (found === 'none' && before === 'maybe') isUndecidable = true;
    else if (found) return found;
  }
  return isUndecidable ? 'undecidable' : 'none';
}

/** A folder by its look: what an archiver is told to add may be one in any case. */
const looksLikeFolder = (word: string) => /[*?[]/.test(word) || /^\.{1,2}$/.test(word) || /[/\\]$/.test(word);

function classifyNativeArchiver(program: 'zip' | '7z', words: readonly PowerShellElement[]): ArchiveTraversal {
  const known = words.map((element) => nativeWord(element));
  // For zip, "-qr" counts as well as "-r". For 7z, "-r" counts, but "-r0" and "-r-" do not.
  const isRecursive = known.some((word) =>
    (program === 'zip' ? /^-(?:[^-]*[rR]|-recurse)/ : /^-r(?!0|-)/).test(word ?? ''),
  );
  // A word nobody knows could be the recursive switch, so "none" needs every word to be known.
  if (program === 'zip') return isRecursive ? 'definite' : known.includes(undefined) ? 'undecidable' : 'none';
  const [verb, ...rest] = known;
  // The verb is undefined both when there are no words and when the first is unknown; the length
  // tells these apart.
  if (verb === undefined) return words.length > 0 ? 'undecidable' : 'none';
  if (!/^[au]$/i.test(verb)) return 'none';
  // The first operand is the archive itself. From "a out.7z src/" only "src/" remains, which is
  // definite by its slash; a plain "src" stays undecidable. Unknown words are kept so that the
  // archive's place is still counted.
  const operands = rest.filter((word) => word === undefined || !word.startsWith('-')).slice(1);
  if (isRecursive || operands.some((word) => word !== undefined && looksLikeFolder(word))) return 'definite';
  return 'undecidable'; // 7-Zip takes a folder with all that is in it
}

const archiveSwitches = ['update', 'force', 'passthru', 'confirm', 'whatif', 'verbose', 'debug'];

/**
 * Collects the values given as source paths, then looks for one that is surely a folder or a
 * wildcard. It never answers "none", since a plain name may be a folder too.
 */
export function classifyCompressArchiveTraversal(words: readonly PowerShellElement[]): ArchiveTraversal {
  const values: { value: PowerShellElement; wildcards: boolean }[] = [];
  const positional: PowerShellElement[] = [];
  for (let index = 0; index < words.length; index++) {
    const element = words[index]!;
    if (element.kind !== 'parameter') {
      positional.push(element);
      continue;
    }
    // Switches take no value, so the word after one must stay positional.
    if (archiveSwitches.some((name) => isPowerShellParameterPrefix(element, name))) continue;
    const next = words[index + 1];
    const value = element.argument ?? (next && next.kind !== 'parameter' ? next : undefined);
    // The word is used up whichever parameter it belongs to. Otherwise the value of a destination
    // parameter would be taken for the first positional path.
    if (value === next && next) index++;
    const isLiteral = isPowerShellParameterPrefix(element, 'literalpath') || element.name.toLowerCase() === 'lp';
    if (value && (isLiteral || isPowerShellParameterPrefix(element, 'path'))) {
      values.push({ value, wildcards: !isLiteral });
    }
  }
  // The first positional word is the source only when no path was named.
  if (values.length === 0 && positional[0]) values.push({ value: positional[0], wildcards: true });
  const isFolder = values.some(({ value, wildcards }) => {
    // Only a single literal can be judged by its look; variables and comma lists stay undecidable.
    // "*.txt" is definite as a path but not as a literal path, where the star is an ordinary
    // character.
    if (value.kind !== 'literal' || value.value.includes(',')) return false;
    return (wildcards && /[*?[]/.test(value.value)) || /^\.{1,2}$|[/\\]$/.test(value.value);
  });
  return isFolder ? 'definite' : 'undecidable';
}

/**
 * Expects the program's name in lower case and without an extension, as the cases are compared
 * exactly. Undefined means that the program is no archiver known here, which differs from "none".
 */
export function classifyArchiveTraversal(
  leaf: string,
  words: readonly PowerShellElement[],
): ArchiveTraversal | undefined {
  switch (leaf) {
    case 'tar':
      return classifyTarTraversal(words);
    case '7z':
    case '7za':
    case '7zr':
      return classifyNativeArchiver('7z', words);
    case 'zip':
      return classifyNativeArchiver('zip', words);
    case 'compress-archive':
      return classifyCompressArchiveTraversal(words);
    case 'unzip':
    case 'expand-archive':
      return 'none';
    default:
      return undefined;
  }
}
