// Which operand of a command is written. Where a program may be told to write by words that are not known, the answer
// is yes.
import type { ShellWord } from '../syntax/command-model.ts';
import type { OperandSlots, StaticArgv } from '../contracts.ts';
import { commandOptionSpecs } from './command-option-specs.ts';
import { commandOperandSlots } from './command-operand-slots.ts';
import { operandPathCandidates } from './operand-paths.ts';
import { readSedArguments } from './sed.ts';
import { parseTarListInvocation, tarWritesArchive } from './tar.ts';
import { aliasedProgramName } from '../programs/program-names.ts';
import { literalPrefix, wordDisplayText } from '../syntax/shell-words.ts';

const set = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/**
 * A name in this set is answered before any other rule, so adding a program also switches off the
 * look at its output options and candidates.
 */
const NEVER_WRITING = set(`
  cat head tail grep egrep fgrep rg ag ls wc stat file cmp diff md5sum sha1sum sha256sum sha512sum cksum echo printf
  test [ pwd which type whereis du df ps id whoami basename dirname realpath readlink true false : sleep seq hexdump od
  strings jq nl tac cut tr comm join paste fold column expr uname hostname groups printenv locale nproc free uptime`);
/** "-o" means something else there. */
const OUTPUT_EXEMPT = set(`
  mount ssh scp sftp rsync find set bash sh dash zsh ksh install kubectl helm az aws gcloud docker podman tar unzip lsof
  pgrep pkill journalctl systemctl pytest chown useradd usermod sudo git terraform npm pip pip3 python python3 node perl
  ruby cp mv ln mkdir rm read shopt xargs nmap openssl gh`);
/**
 * An unknown word before `--` counts as written for these, because it may turn out to be an option
 * that names an output.
 */
const UNRESOLVED_WRITES = set('sort shuf tree less xxd split csplit gcc g++ cc clang clang++ ld pandoc');
/**
 * `mv` stands here and not among the programs whose last operand is the target, because its
 * sources are changed too: they vanish.
 */
const ALL_WRITTEN = set(`
  rm rmdir unlink shred mkdir touch tee truncate chmod chown chgrp chattr setfacl mv mkfifo mknod gzip gunzip bzip2
  bunzip2 xz unxz zstd sponge dos2unix unix2dos patch ed ex vi vim nvim nano emacs mkfs mkswap strip`);
const LAST_IS_TARGET = set('cp install rsync scp');
/** input, then output */
const SECOND_IS_OUTPUT = set('uniq xxd pdftotext convert ffmpeg');
const TARGET_OPTION_PROGRAMS = set('cp mv install ln');
const ARCHIVERS = set('unzip 7z 7za 7zz');

const isOutputOption = (word: string): boolean => {
  if (word.startsWith('--')) {
    const names = ['--output', '--output-file', '--output-document', '--output-directory', '--outfile'];
    // Long options may be shortened, so any beginning of a name counts from three letters on:
    // `--out` does, `--ou` does not.
    return word.length > 4 && names.some((name) => name.startsWith(word));
  }
  return /^-[A-Za-z]*o$/.test(word) || word === '-out' || word === '-keyout';
};
const isTargetOption = (word: string): boolean =>
  /^-[A-Za-z]*t$/.test(word) || (word.startsWith('--t') && '--target-directory'.startsWith(word));

interface Operand {
  text: string;
  isOpen: boolean;
  previous: string;
  isBeforeDashes: boolean;
}

function readOperand(index: number, argv: StaticArgv, known: readonly string[], word?: ShellWord): Operand {
  // An undefined word in `argv` is one whose value is not known before the shell runs. `text` then
  // holds only the part that can be seen, and `isOpen` tells the rules not to take it for the
  // whole.
  const dashes = argv.indexOf('--');
  return {
    text: word ? literalPrefix(word) || (argv[index] ?? '') : (known[index] ?? ''),
    isOpen: argv[index] === undefined,
    previous: argv[index - 1] ?? '',
    isBeforeDashes: dashes < 0 || index < dashes,
  };
}

/** The value of an option that names an output, glued to it or behind it. */
function isOptionTarget(program: string, { text, isOpen, previous }: Operand): boolean {
  const name = text.split('=', 1)[0]!;
  if (program === 'git') return previous === '--output' || text.startsWith('--output=');
  // This list is asked before the exempt programs are sorted out, so it holds for them as well.
  const written = commandOptionSpecs.get(program)?.writePathValueOptions;
  if (written?.has(previous)) return true;
  if (!OUTPUT_EXEMPT.has(program)) {
    if (isOutputOption(previous) || (text.includes('=') && name.startsWith('--') && isOutputOption(name))) return true;
    // The first form is a glued value, as in `-ofile`. The second is `-o$X`, where only `-o` can
    // be seen and the unknown rest is the file.
    if (/^-[A-Za-z]*o[^-]/.test(text) || (isOpen && /^-[A-Za-z]*o$/.test(text))) return true;
  }
  if (!TARGET_OPTION_PROGRAMS.has(program)) return false;
  if (isTargetOption(previous) || (text.includes('=') && isTargetOption(name))) return true;
  return /^-t[^-]/.test(text) || (isOpen && text === '-t');
}

function isTarTarget(index: number, argv: StaticArgv, known: readonly string[], operand: Operand): boolean {
  if (parseTarListInvocation(known)) return false;
  const { previous, text } = operand;
  if (/^(?:-[A-Za-z]*C|--directory)$/.test(previous) || text.startsWith('--directory=')) return true;
  // In `tar cf a.tar dir` the letters have no dash: `a.tar` has index 2 and follows `cf`, so it is
  // the archive, and `tarWritesArchive` decides whether it is written.
  const isOldStyle = index === 2 && /^[A-Za-z]*f[A-Za-z]*$/.test(previous);
  const namesArchive = /^(?:-[A-Za-z]*f|--file)$/.test(previous) || isOldStyle;
  if (namesArchive || text.startsWith('--file=') || /^-[A-Za-z]*f/.test(text)) return tarWritesArchive(argv);
  // what an archive holds lands where tar runs; what goes into one is read
  return operand.isBeforeDashes && !tarWritesArchive(argv);
}

const operandIndices = (known: readonly string[], slots: OperandSlots): number[] => {
  const dashes = known.indexOf('--');
  // Behind `--` a word with a dash is an operand too. Unless the slots mark them, `cp -r a -- -b`
  // gives the indices 2 and 4. A lone `-` counts everywhere.
  return [...known.keys()].filter(
    (i) =>
      i > 0 && i !== dashes && !slots.nonPathIndices.has(i) && ((dashes > 0 && i > dashes) || !/^-./.test(known[i]!)),
  );
};

function isCopyTarget(program: string, index: number, known: readonly string[], slots: OperandSlots, operand: Operand) {
  const isVisible = operand.text !== '' && !operand.text.startsWith('-');
  // With nothing to be seen of it, the word could become a target option or several words, so its
  // place among the operands proves nothing.
  if (operand.isOpen && operand.isBeforeDashes && !isVisible) return true;
  // In rsync and scp `-t` names no target folder, so for them only the last place counts.
  if (program !== 'rsync' && program !== 'scp') {
    const option = known.findIndex(
      (word, i) => i > 0 && (isTargetOption(word) || /^(?:-t.|--target-directory=)/.test(word)),
    );
    // A target option makes the other operands sources: in `cp -t dir a b` only index 2 is
    // written, and in `cp -tdir a b` only index 1, the option word itself.
    if (option > 0) return index === (isTargetOption(known[option]!) ? option + 1 : option);
  }
  return operandIndices(known, slots).at(-1) === index;
}

/**
 * The first rule that fits decides, so their order matters: programs and operands that only read,
 * then the effects found by the option readers, then values of output options, and last the habits
 * of the single program. `knownArgv` must have a text at each index of `argv`, also where the word
 * is unknown.
 */
export function isWriteTargetOperand(
  commandName: string,
  index: number,
  argv: StaticArgv,
  knownArgv: readonly string[],
  slots: OperandSlots,
  word?: ShellWord,
): boolean {
  const program = aliasedProgramName(commandName);
  if (NEVER_WRITING.has(program) || slots.operandEffect === 'read') return false;
  const candidates = slots.extraCandidates.filter((candidate) => candidate.index === index);
  // This goes before the check of program texts, because a curl write-out format is such a text
  // and can still name a file to write.
  if (candidates.some(({ effect }) => effect === 'write')) return true;
  if (slots.programIndices?.has(index)) return false;
  const operand = readOperand(index, argv, knownArgv, word);
  if (candidates.some(({ effect }) => effect === 'read')) {
    // A visible beginning such as `src` or `a/` keeps the word a source. An unknown word that
    // shows nothing may still be where the copy goes.
    const looksLikePath = /^[^-/]|^.+[/\\]/.test(operand.text);
    return LAST_IS_TARGET.has(program) && operand.isOpen && !looksLikePath;
  }
  // A marked word that has candidates goes on, since it can be the value of an output option or
  // belong to dd or tar. The same check further down stops it before the rules for plain operands.
  if (slots.nonPathIndices.has(index) && candidates.length === 0) return false;
  if (isOptionTarget(program, operand)) return true;
  if (program === 'dd') return /^of=/i.test(operand.text);
  if (program === 'tar') return isTarTarget(index, argv, knownArgv, operand);
  if (ARCHIVERS.has(program)) {
    return operand.previous === '-d' || operand.text.startsWith('-o') || operand.isBeforeDashes;
  }
  if (slots.nonPathIndices.has(index)) return false;
  if (UNRESOLVED_WRITES.has(program) && operand.isOpen && operand.isBeforeDashes) return true;
  // The first operand has place 0 and a word that is no operand has -1, so both are read: in `uniq
  // in out` only `out`, at place 1, is written.
  if (SECOND_IS_OUTPUT.has(program)) return operandIndices(knownArgv, slots).indexOf(index) > 0;
  if (LAST_IS_TARGET.has(program)) return isCopyTarget(program, index, knownArgv, slots, operand);
  const isOperand = !operand.text.startsWith('-') || !operand.isBeforeDashes;
  if (program === 'ln') {
    // a second name of a file is the file: what is written to one is in both
    const isSymbolic = knownArgv.some((each) => /^(?:-[A-Za-z]*s[A-Za-z]*|--sym.*)$/.test(each));
    // `ln a b` counts both names, `ln -s a b` only `b`.
    return isOperand && (!isSymbolic || isCopyTarget(program, index, knownArgv, slots, operand));
  }
  if (ALL_WRITTEN.has(program)) return isOperand;
  if (program === 'sed') return readSedArguments(knownArgv).inPlace;
  // The letter may stand in a cluster or carry a suffix, as in `perl -pi.bak`.
  const editsInPlace =
    (program === 'perl' || program === 'ruby') && knownArgv.some((each) => /^-[a-zA-Z\d]*i/.test(each));
  return editsInPlace && isOperand;
}

/** Why a native program may write somewhere that depends on a working directory nobody knows. */
export function checkNativeWriteTargetsCwd(argv: StaticArgv, displayArgv: readonly string[] = []): string | undefined {
  const program = aliasedProgramName(argv[0] ?? displayArgv[0] ?? '');
  // Unknown words get their display text so that the places stay aligned. They serve as context
  // for their neighbours and are not judged themselves in the loop below.
  const known = argv.map((word, i) => word ?? displayArgv[i] ?? '');
  const slots = commandOperandSlots([program, ...known.slice(1)]);
  const isRelative = (path: string) => !/^(?:\/|[A-Za-z]:[/\\]|\\\\)/.test(path);
  for (const [index, word] of argv.entries()) {
    if (index === 0 || word === undefined || !isWriteTargetOperand(program, index, argv, known, slots)) continue;
    const extra = slots.extraCandidates.filter((candidate) => candidate.index === index).map(({ value }) => value);
    // Candidates stand for the path inside a word and replace the word where there are some;
    // otherwise the word is taken apart here, so that a glued option is not itself judged as a
    // relative path.
    const candidates = extra.length > 0 ? extra : operandPathCandidates(word, true, program);
    if (candidates.some(isRelative)) return 'The native write target depends on an unresolved working directory.';
  }
  return undefined;
}

export const displayArgv = (words: readonly ShellWord[]): string[] => words.map(wordDisplayText);
