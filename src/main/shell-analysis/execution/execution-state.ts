// What one command runs in the end, and with what: behind its wrappers, in the programs that it carries.
import type { ShellWord } from '../syntax/command-model.ts';
import { commandOperandSlots } from '../operands/command-operand-slots.ts';
import { type CommandPath, commandPaths } from '../paths/command-paths.ts';
import { stripCommandWrappers } from '../programs/command-wrappers.ts';
import type { OperandSlots, ShellCommandContext, StaticArgv } from '../contracts.ts';
import { findEmbeddedPrograms } from '../programs/embedded-programs.ts';
import { checkProgramExecution, refusedEnvironmentName } from './execution-rules.ts';
import { noFindings } from '../operands/slots.ts';
import { resolveShellOperandPath } from '../paths/canonical.ts';
import { commandName, hasPathSeparator } from '../programs/program-names.ts';
import { ShellAnalysisError } from '../shell-analysis-error.ts';
import { isShellProgram, readShellInvocation } from '../programs/shell-invocation.ts';
import { wordDisplayText, wordStaticValue } from '../syntax/shell-words.ts';

/**
 * A path together with the directory that was current when it was met; a later change of directory
 * does not touch it. A null cwd means that the directory is not known.
 */
export interface ProjectedPlace {
  value: string;
  word: ShellWord;
  cwd: string | null;
}

/**
 * Filled layer by layer while wrappers and carrying commands are taken off. In the end argv,
 * words, knownArgv and slots describe the innermost command, while the lists of places hold what
 * was met in every layer on the way.
 */
export interface ProjectedCommand {
  argv: StaticArgv;
  words: readonly ShellWord[];
  /** Display texts stand in for words that are not known. */
  knownArgv: readonly string[];
  slots: OperandSlots;
  /** Where the innermost command begins in the words of the whole. */
  offset: number;
  /** Programs that are named by a path. */
  executableHeads: ProjectedPlace[];
  wrapperPaths: ProjectedPlace[];
  wrapperCwds: ProjectedPlace[];
  /** Files of commands that run another one. */
  outerPaths: (CommandPath & { word: ShellWord | undefined; cwd: string | null })[];
  /**
   * An undefined value means that the variable is set but its text is not known; a variable that
   * is not set has no entry.
   */
  environment: Map<string, string | undefined>;
  unsetVariables: string[];
  cwd: string | null;
  /**
   * Present when the projection had to stop. The other fields then show how far it came.
   */
  unsupported?: { reason: string; word: ShellWord | undefined };
}

/**
 * Carries the reason out of the nested helpers to projectExecutionState, which turns it into
 * `unsupported`. It does not leave these functions as an error.
 */
class Unprojected extends Error {
  readonly word: ShellWord | undefined;

  constructor(reason: string, word?: ShellWord) {
    super(reason);
    this.word = word;
  }
}

/**
 * Each round strips the wrappers of one command and then moves on to the command that it carries,
 * until a command carries none. The environment and the unset names are copied first, so the
 * context keeps its own.
 */
export function projectExecutionState(
  context: Pick<ShellCommandContext, 'node' | 'argv' | 'exportedEnvironment' | 'unsetVariables' | 'cwd'>,
  slots?: OperandSlots,
): ProjectedCommand {
  const projected: ProjectedCommand = {
    argv: context.argv,
    words: context.node.words,
    knownArgv: [],
    slots: noFindings(),
    offset: 0,
    executableHeads: [],
    wrapperPaths: [],
    wrapperCwds: [],
    outerPaths: [],
    environment: new Map(context.exportedEnvironment),
    unsetVariables: [...context.unsetVariables],
    cwd: context.cwd,
  };
  try {
    // Slots handed in by the caller belong to the outermost command. They are dropped after the
    // first round, because their indices would be wrong for the words of a child.
    for (let given = slots; ; given = undefined) {
      const child = projectOnce(projected, given);
      if (child === undefined) return projected;
      moveToChild(projected, child);
    }
  } catch (error) {
    // Only the inner signal becomes a result; every other error goes on to the caller.
    if (!(error instanceof Unprojected)) throw error;
    return { ...projected, unsupported: { reason: error.message, word: error.word } };
  }
}

/** Answers where the command hands over to another. */
function projectOnce(projected: ProjectedCommand, given: OperandSlots | undefined): number | undefined {
  // The count before stripping gives the shift of the offset. If `env -C src cat x` is stripped to
  // `cat x`, the offset grows by 5 - 2 = 3.
  const before = projected.words.length;
  const effective = stripCommandWrappers(projected.words);
  // Paths of the wrappers are recorded before the transitions run, so they keep the directory in
  // which the wrapper itself was started.
  for (const word of effective.wrapperPaths) {
    const value = wordStaticValue(word);
    if (value === undefined) throw new Unprojected('unresolved projected wrapper path', word);
    projected.wrapperPaths.push({ value, word, cwd: projected.cwd });
  }
  for (const transition of effective.environmentTransitions) applyTransition(projected, transition);
  projected.offset += before - effective.words.length;
  projected.words = effective.words;
  projected.argv = effective.words.map(wordStaticValue);
  projected.knownArgv = effective.words.map(wordDisplayText);
  // Thrown only after words and argv are replaced, so that the partial result already shows the
  // command behind the wrappers.
  if (effective.unsupported) throw new Unprojected(effective.unsupported, effective.words[0]);
  const [program] = projected.argv;
  // Comes after the transitions, so a program named by a relative path is looked up in the
  // directory that the wrappers set.
  if (program && hasPathSeparator(program)) {
    projected.executableHeads.push({ value: program, word: projected.words[0]!, cwd: projected.cwd });
  }
  // The display texts keep every word in its place, so the indices in the slots fit words and argv
  // too, even where a value is not known.
  projected.slots = given ?? (projected.words.length > 0 ? commandOperandSlots(projected.knownArgv) : noFindings());
  return projected.slots.childCommandIndex;
}

function moveToChild(projected: ProjectedCommand, child: number): void {
  const { argv, knownArgv: known, slots, words, cwd } = projected;
  // The paths carry indices into the outer words and have to be collected before those words are
  // cut.
  for (const path of commandPaths({ argv, known, slots, words })) {
    projected.outerPaths.push({ ...path, word: words[path.index], cwd });
  }
  // Adds to what the wrappers took: with 3 stripped words and a child at index 2, the child begins
  // at word 5 of the whole.
  projected.offset += child;
  projected.words = words.slice(child);
}

function applyTransition(
  projected: ProjectedCommand,
  transition: ReturnType<typeof stripCommandWrappers>['environmentTransitions'][number],
): void {
  // Works on a copy as a set, so a name that is unset twice is listed once; the list is written
  // back at the end.
  const unset = new Set(projected.unsetVariables);
  switch (transition.kind) {
    // Empties both collections: nothing is inherited any more, and the earlier unset names no
    // longer matter.
    case 'reset':
      projected.environment.clear();
      unset.clear();
      break;
    case 'unset':
      projected.environment.delete(transition.name);
      unset.add(transition.name);
      break;
    // The name is checked before anything is stored. A set variable also leaves the unset list, so
    // a name does not stand in both.
    case 'set': {
      const { name, value } = transition.assignment;
      if (refusedEnvironmentName(name)) throw new Unprojected(`unsupported environment assignment: ${name}`, value);
      projected.environment.set(name, wordStaticValue(value));
      unset.delete(name);
      break;
    }
    case 'cwd': {
      const value = wordStaticValue(transition.path);
      if (value === undefined) throw new Unprojected('unresolved projected wrapper working directory', transition.path);
      // Recorded with the old directory, since the new one may be given relative to it. A
      // directory that was unknown before stays unknown.
      projected.wrapperCwds.push({ value, word: transition.path, cwd: projected.cwd });
      if (projected.cwd !== null) projected.cwd = resolveWorkingDirectory(value, projected.cwd, transition.path);
      break;
    }
  }
  projected.unsetVariables = [...unset];
}

function resolveWorkingDirectory(value: string, cwd: string, word: ShellWord): string {
  try {
    return resolveShellOperandPath(value, cwd);
  } catch (error) {
    // An error with a code comes from the file system and means that the path could not be
    // followed. Without a code it is some other failure and is passed on as it is.
    if (!(error as NodeJS.ErrnoException).code) throw error;
    throw new Unprojected('cannot resolve projected wrapper working directory', word);
  }
}

/**
 * A context is marked before the work begins, so a second call for it returns at once, even if the
 * first one threw. Otherwise the nested programs would be walked twice. The weak set does not keep
 * contexts alive.
 */
const inspected = new WeakSet<ShellCommandContext>();

/** Looks into every program that the command carries. What cannot be established is thrown. */
export function resolveShellExecutionState(context: ShellCommandContext, slots?: OperandSlots): void {
  if (inspected.has(context)) return;
  inspected.add(context);
  const fail = (reason: string, word?: ShellWord): never => {
    throw new ShellAnalysisError(reason, word?.source.raw);
  };
  const projected = projectExecutionState(context, slots);
  const { argv, words, environment, unsetVariables, cwd } = projected;
  // Has to come first: after a stopped projection the slots may still belong to an outer layer.
  if (projected.unsupported) fail(projected.unsupported.reason, projected.unsupported.word);
  if (projected.slots.dynamicExecution) fail(projected.slots.dynamicExecution, words[0]);
  // A word that would be run as a program but is not known stops here, as in `sh -c "$CMD"`.
  const openProgram = [...(projected.slots.programIndices ?? [])].find(
    (index) => index < argv.length && argv[index] === undefined,
  );
  if (openProgram !== undefined) fail('unresolved embedded program', words[openProgram]);
  const [program] = argv;
  if (program === undefined) return;
  const data = context.inputRedirect?.data;
  const input = data && wordStaticValue(data);
  checkProgramExecution({ argv, words, isBuiltin: context.builtin, fromPipe: context.fromPipe, data, input });

  const name = commandName(program);
  const isShell = isShellProgram(name);
  const invocation = isShell ? readShellInvocation(argv) : undefined;
  if (invocation?.isOpen)
    fail(
      'unresolved embedded program',
      words.find((_, index) => argv[index] === undefined),
    );
  // Searching with an empty input shows whether this shell would run its input at all. If it
  // would, input that is not known cannot pass; `bash` with a here-document that holds an open
  // `$F` ends here.
  if (isShell && data && input === undefined && findEmbeddedPrograms(argv, context.dialect, [], '').length > 0) {
    fail('unresolved shell input program', data);
  }
  // On Windows the bare name takes the place of the first word of a shell, while the arguments
  // stay, so the indices still fit.
  const head = process.platform === 'win32' && isShell ? [name, ...argv.slice(1)] : argv;
  const programs = findEmbeddedPrograms(
    head,
    context.dialect,
    words.map(({ source }) => source.raw),
    input,
  );
  for (const { text, dialect, index } of programs) {
    if (dialect === 'powershell') fail('nested shell dialect is not supported', words[0]);
    else {
      // A program that came from the input has no word of its own, so the text of the input serves
      // as its source.
      const source = (words[index] ?? data)?.source;
      // The nested text starts with the projected directory and variables, not those of the line:
      // in `env -C src bash -c "cat x"` the file is src/x.
      context.inspectNested(text, dialect, { cwd, environment, unsetVariables }, source);
    }
  }
  if (programs.length === 0 && invocation?.readsInput && context.fromPipe && !context.inputRedirect) {
    fail('unresolved shell program from a pipe', words[0]);
  }
}
