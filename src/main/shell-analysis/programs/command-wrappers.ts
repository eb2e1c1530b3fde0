// Takes the recognised wrappers off a command of the tree and keeps what they change for it: the environment, the
// working directory, the paths that they read themselves.
import type { ShellAssignment, ShellWord } from '../syntax/command-model.ts';
import type { EffectiveCommand } from '../contracts.ts';
import { commandName, hasPathSeparator } from './program-names.ts';
import { literalWord, wordStaticValue } from '../syntax/shell-words.ts';

/**
 * An option in `flags` stands alone; one in `values` takes a value, attached or in the next word.
 * #readOption refuses what is in neither set.
 */
interface WrapperOptions {
  flags: ReadonlySet<string>;
  values: ReadonlySet<string>;
}

/**
 * Without the test, ''.split(' ') would give a set that holds the empty string instead of an empty
 * set.
 */
const set = (text: string): ReadonlySet<string> => new Set(text ? text.split(' ') : []);
const options = (flags: string, values: string): WrapperOptions => ({ flags: set(flags), values: set(values) });

/**
 * A name that is missing here ends the stripping. xargs and watch are listed so that they are
 * recognised and then refused through STREAM_WRAPPERS; env has empty sets because #readEnvironment
 * reads its options first.
 */
const wrappers: ReadonlyMap<string, WrapperOptions> = new Map([
  ['command', options('-p', '')],
  ['timeout', options('--preserve-status --foreground --verbose', '-k --kill-after -s --signal')],
  ['nice', options('', '-n --adjustment')],
  ['ionice', options('-t --ignore', '-c --class -n --classdata -p --pid -P --pgid -u --uid')],
  ['nohup', options('', '')],
  ['stdbuf', options('', '-i -o -e --input --output --error')],
  ['time', options('-p', '')],
  ['env', options('', '')],
  ['xargs', options('', '')],
  ['watch', options('', '')],
]);
const STREAM_WRAPPERS = new Set(['xargs', 'watch']);
/**
 * `[^]` also matches line breaks, so a value of several lines stays whole. A=b=c gives the name A
 * and the value b=c.
 */
const ASSIGNMENT = /^([A-Za-z_]\w*)=([^]*)$/;

class Unsupported extends Error {}

/** One wrapper with its arguments. `at` is the word that is read next. */
class WrapperReading {
  readonly #name: string;
  readonly #options: WrapperOptions;
  readonly #words: readonly ShellWord[];
  readonly #command: EffectiveCommand;
  #at = 1;

  constructor(name: string, words: readonly ShellWord[], command: EffectiveCommand) {
    this.#name = name;
    this.#options = wrappers.get(name)!;
    this.#words = words;
    this.#command = command;
  }

  /** How many words belong to the wrapper, or nothing when it looks a command up instead of running it. */
  read(): number | undefined {
    // timeout owes one operand, its duration, before the command. In `timeout 5 ls` the word 5 is
    // reached while this is still false, so the answer is 2 and ls is the first word left.
    let duration = this.#name !== 'timeout';
    let readsOptions = true;
    for (; this.#at < this.#words.length; this.#at++) {
      const word = this.#words[this.#at]!;
      const value = wordStaticValue(word);
      if (value === undefined) throw new Unsupported(`Unresolved ${this.#name} wrapper operand`);
      if (readsOptions && value === '--') {
        readsOptions = false;
        // In `timeout -- 5 ls` the duration is taken here, at index 2, so that ls at index 3 is
        // found as the command.
        if (!duration) this.#nextValue('Missing timeout duration');
        duration = true;
        continue;
      }
      if (this.#name === 'env' && this.#readEnvironment(word, value, readsOptions)) continue;
      if (readsOptions && value.startsWith('-')) {
        if (this.#name === 'command' && /^-[vV]$/.test(value)) return undefined;
        this.#readOption(value);
        continue;
      }
      if (duration) return this.#at;
      return this.#at + 1;
    }
    // The words ran out. A wrapper without a command is accepted and leaves no words, unless it is
    // a timeout that still lacks its duration.
    if (!duration) throw new Unsupported('Missing timeout wrapper duration');
    return this.#at;
  }

  #readOption(value: string): void {
    if (this.#options.flags.has(value)) return;
    // Two attached forms count as one word: --signal=KILL and -n10. A value option on its own
    // takes the next word.
    const equals = value.indexOf('=');
    const isAttached =
      (equals > 0 && this.#options.values.has(value.slice(0, equals))) ||
      (/^-[^-]./.test(value) && this.#options.values.has(value.slice(0, 2)));
    if (isAttached) return;
    if (!this.#options.values.has(value)) throw new Unsupported(`Unsupported ${this.#name} wrapper option: ${value}`);
    this.#nextValue(`Missing ${this.#name} wrapper option value`);
  }

  #nextValue(missing: string): { word: ShellWord; value: string } {
    // Leaves #at on the value; the loop in read() then steps past it. An absent word and one
    // without a static value fail alike.
    const word = this.#words[++this.#at];
    const value = word && wordStaticValue(word);
    if (value === undefined) throw new Unsupported(missing);
    return { word: word!, value };
  }

  /** env takes assignments behind "--" too. */
  #readEnvironment(word: ShellWord, value: string, readsOptions: boolean): boolean {
    const command = this.#command;
    const assignment = ASSIGNMENT.exec(value);
    if (assignment) {
      const entry: ShellAssignment = {
        name: assignment[1]!,
        append: false,
        source: word.source,
        value: literalWord(assignment[2]!, word.source),
      };
      command.environment.push(entry);
      // The separate lists do not tell how assignments, unsets and resets were mixed; the
      // transitions keep that order.
      command.environmentTransitions.push({ kind: 'set', assignment: entry });
      return true;
    }
    if (!readsOptions || !value.startsWith('-')) {
      // ASSIGNMENT does not match a word such as a-b=1, yet env would set it rather than run it.
      if (value.includes('=')) throw new Unsupported('Unresolved env wrapper operand');
      return false;
    }
    if (value === '-' || value === '-i' || value === '--ignore-environment') {
      command.resetEnvironment = true;
      command.environmentTransitions.push({ kind: 'reset' });
      return true;
    }
    const option = /^(-u|--unset|-C|--chdir)(?:=([^]*))?$/.exec(value);
    // Other options, a joined -uNAME among them, fall through to #readOption, which refuses them
    // for env.
    if (!option) return false;
    const [, name, attached] = option;
    const taken =
      attached === undefined
        ? this.#nextValue('Unresolved environment wrapper option')
        : { word: literalWord(attached, word.source), value: attached };
    if (name === '-u' || name === '--unset') {
      command.unsetEnvironment.push(taken.value);
      command.environmentTransitions.push({ kind: 'unset', name: taken.value });
      return true;
    }
    // `command` is shared along the whole chain, so a directory set by an earlier env counts here
    // too.
    if (command.cwd) throw new Unsupported('Multiple env working-directory options are unsupported');
    command.cwd = taken.word;
    command.wrapperPaths.push(taken.word);
    command.environmentTransitions.push({ kind: 'cwd', path: taken.word });
    return true;
  }
}

/**
 * Peels one wrapper per round until the first word is no wrapper. `nice -n 5 env A=1 ls` loses
 * three words, then two, and ends as ls with the wrappers nice and env. The arrays are copied, so
 * the caller's stay as they were.
 */
export function stripCommandWrappers(
  words: readonly ShellWord[],
  assignments: readonly ShellAssignment[] = [],
): EffectiveCommand {
  const command: EffectiveCommand = {
    words: [...words],
    assignments: [...assignments],
    environment: [],
    unsetEnvironment: [],
    resetEnvironment: false,
    environmentTransitions: [],
    wrappers: [],
    wrapperPaths: [],
  };
  try {
    for (;;) {
      const [first] = command.words;
      if (!first) return command;
      const program = wordStaticValue(first);
      if (program === undefined) throw new Unsupported('Unresolved executed command');
      const name = commandName(program);
      if (!wrappers.has(name)) return command;
      if (STREAM_WRAPPERS.has(name)) throw new Unsupported(`Unsupported stream or string execution wrapper: ${name}`);
      // The wrapper's own path goes in front of those its options added: `/usr/bin/env -C /tmp ls`
      // gives /usr/bin/env, then /tmp.
      const pathsBefore = command.wrapperPaths.length;
      const own = new WrapperReading(name, command.words, command).read();
      if (own === undefined) return command;
      command.wrappers.push(name);
      if (hasPathSeparator(program)) command.wrapperPaths.splice(pathsBefore, 0, first);
      command.words = command.words.slice(own);
    }
  } catch (error) {
    if (!(error instanceof Unsupported)) throw error;
    // The words still begin with the wrapper that failed, since they are cut after a successful
    // read, but the environment may already hold part of what it set.
    return { ...command, unsupported: error.message };
  }
}
