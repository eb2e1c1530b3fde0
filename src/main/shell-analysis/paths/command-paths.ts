// From what is known of the words of one command to the paths that it reads and writes.
import type { ShellWord } from '../syntax/command-model.ts';
import type { OperandSlots, PathEffect, StaticArgv } from '../contracts.ts';
import { operandPathCandidates } from '../operands/operand-paths.ts';
import { commandName } from '../programs/program-names.ts';
import { isWriteTargetOperand } from '../operands/write-targets.ts';

export interface CommandPath {
  /**
   * Place in argv; a candidate may carry an index at or past its end, when no word stands there.
   */
  index: number;
  /** The path text; absent when only the run will tell. */
  value: string | undefined;
  effect: PathEffect;
  deleteIntent: boolean;
  refuseAfterCheck: boolean;
}

const DELETING = new Set(['rm', 'rmdir', 'unlink', 'shred']);

export interface CommandWords {
  argv: StaticArgv;
  /** Display texts stand in for words that are not known. */
  known: readonly string[];
  slots: OperandSlots;
  words?: readonly ShellWord[];
}

/** Words from a child command on are that command's. */
export function commandPaths({ argv, known, slots, words }: CommandWords): CommandPath[] {
  const name = commandName(known[0] ?? '');
  const deletes = DELETING.has(name);
  const dashes = known.indexOf('--');
  const paths: CommandPath[] = [];
  // What `more` holds comes last and wins: a candidate can ask for deletion itself, while without
  // it only a write by one of the DELETING programs counts as one.
  const add = (index: number, value: string | undefined, effect: PathEffect, more: Partial<CommandPath> = {}) =>
    paths.push({
      index,
      value,
      effect,
      deleteIntent: deletes && effect === 'write',
      refuseAfterCheck: false,
      ...more,
    });
  const effectAt = (index: number): PathEffect =>
    isWriteTargetOperand(name, index, argv, known, slots, words?.[index]) ? 'write' : 'read';

  const end = slots.childCommandIndex ?? argv.length;
  const isOwn = ({ index }: { index: number }) => slots.childCommandIndex === undefined || index < end;
  for (const candidate of slots.extraCandidates.filter(isOwn)) {
    const { index, effect = effectAt(index) } = candidate;
    // An index past the words has no unknown word behind it, so its value stands; where the word
    // itself is unknown, the candidate is kept but its value is dropped.
    const isKnown = index >= argv.length || argv[index] !== undefined;
    add(index, isKnown ? candidate.value : undefined, effect, {
      ...(candidate.deleteIntent && { deleteIntent: true }),
      ...(candidate.refuseAfterCheck && { refuseAfterCheck: true }),
    });
  }
  // Words that the candidates above speak for are left out below, or they would be listed twice.
  const covered = new Set(slots.extraCandidates.map(({ index }) => index));
  for (let index = 1; index < end; index++) {
    if (slots.nonPathIndices.has(index) || covered.has(index) || index === dashes) continue;
    const word = argv[index];
    if (word === undefined) add(index, undefined, effectAt(index));
    else {
      // In `rm -- -x` the `--` is word 1, so word 2 gets false: it is an operand even with a dash
      // in front. Without any `--`, indexOf gives -1 and each word gets true.
      const optionsCarryValues = dashes < 0 || index < dashes;
      const candidates = operandPathCandidates(word, optionsCarryValues, name);
      const effect = candidates.length > 0 ? effectAt(index) : 'read';
      for (const value of candidates) add(index, value, effect);
    }
  }
  return paths;
}
