/*
 * Reads `uv run` by giving the child command's words to `slotsOf` and moving its findings back to
 * their places in the whole command. Words that the child's reader left unmarked then get path
 * candidates here. Other uv commands answer null; an option before the child, or no child at all,
 * is reported as dynamic execution.
 */
import type { OperandSlots } from '../contracts.ts';
import { operandPathCandidates } from './operand-paths.ts';
import { commandName, hasPathSeparator } from '../programs/program-names.ts';
import { noFindings } from './slots.ts';

/** `uv run` runs another command with the rest of its words. `slotsOf` reads that command. */
export function uvRunOperandSlots(
  argv: readonly string[],
  slotsOf: (argv: readonly string[]) => OperandSlots,
): OperandSlots | null {
  if (argv[1] !== 'run') return null;
  const slots: OperandSlots = { ...noFindings(), nonPathIndices: new Set([1]), programIndices: new Set() };
  let start = 2;
  if (argv[2] === '--') slots.nonPathIndices.add(start++);
  else if (argv[2]?.startsWith('-')) {
    return { ...slots, dynamicExecution: 'unsupported uv run option before child command' };
  }
  const child = argv[start];
  slots.programIndices!.add(start);
  if (!child || child.startsWith('-')) {
    return { ...slots, dynamicExecution: 'missing or unsupported uv run child command' };
  }
  slots.childCommandIndex = start;
  if (hasPathSeparator(child)) slots.extraCandidates.push({ value: child, index: start });

  // The child counts from its own name, so each index needs `start` added: in `uv run -- cat a`,
  // `start` is 3 and the child's index 1 becomes 4.
  const inner = slotsOf(argv.slice(start));
  for (const index of inner.nonPathIndices) slots.nonPathIndices.add(index + start);
  for (const index of inner.programIndices ?? []) slots.programIndices!.add(index + start);
  for (const candidate of inner.extraCandidates) {
    slots.extraCandidates.push({ ...candidate, index: candidate.index + start });
  }
  slots.dynamicExecution = inner.dynamicExecution;
  if (inner.unknownWriteTarget) slots.unknownWriteTarget = inner.unknownWriteTarget;

  let optionsCarryValues = true;
  for (let index = start + 1; index < argv.length; index++) {
    if (argv[index] === '--') optionsCarryValues = false;
    // Words that the child's reader has settled are passed over, or their paths would be listed
    // twice.
    if (slots.nonPathIndices.has(index)) continue;
    slots.nonPathIndices.add(index);
    for (const value of operandPathCandidates(argv[index]!, optionsCarryValues, commandName(child))) {
      slots.extraCandidates.push({ value, index });
    }
  }
  return slots;
}
