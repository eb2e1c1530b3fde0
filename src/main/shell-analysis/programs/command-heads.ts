// Which words of a command name a program that runs: behind wrappers, behind package runners, behind find's -exec.
import type { ArgvRange, StaticArgv, WrapperBinding } from '../contracts.ts';
import { skipLeadingOptions } from './leading-options.ts';
import { normalizedProgramName } from './program-names.ts';
import { bindWrapperChain } from './wrapper-binding.ts';

/**
 * `headIndexes` are positions in argv. `headRange` is half open: `from` belongs to it, `to` does
 * not.
 */
export interface CommandHeads {
  headIndexes: Set<number>;
  /** Every word in it may be a program. */
  headRange?: ArgvRange;
  /** What a head is called when the words reach it by another name. */
  headNames?: Map<number, string>;
  /** The words alone do not settle what runs. */
  ambiguous: boolean;
}

/**
 * The search adds its work to `staticTokens`, so a caller that passes one counter to several
 * searches gets the sum.
 */
export interface VisitCounter {
  readonly visits: { staticTokens: number };
}

interface SubcommandRunner {
  /** The words behind these are a command. */
  readonly run: ReadonlySet<string>;
  /** These subcommands do what another program does. */
  readonly names?: Readonly<Record<string, string>>;
}

const PACKAGE_RUNNERS = new Set(['npx', 'bunx', 'pnpx']);
/**
 * Flags known to take no value. Behind any other option the next word could be its value or the
 * program, which is why #packageRunner then answers with a range.
 */
const PACKAGE_FLAGS = new Set(['-y', '--yes', '--quiet', '--no-install', '--ignore-existing']);
/**
 * `names` is looked up before `run`: `uv publish` counts as `twine`, while `uv run x` leads on to
 * `x`. With its empty `run`, `deno` stays the head itself for every subcommand.
 */
const runners = new Map<string, SubcommandRunner>([
  ['npm', { run: new Set(['exec', 'x']) }],
  ['pnpm', { run: new Set(['exec', 'dlx']) }],
  ['yarn', { run: new Set(['exec', 'dlx', 'run']) }],
  ['bun', { run: new Set(['x', 'run']) }],
  ['uv', { run: new Set(['run']), names: { publish: 'twine' } }],
  ['poetry', { run: new Set(['run']), names: { publish: 'twine' } }],
  ['pipenv', { run: new Set(['run']) }],
  ['pipx', { run: new Set(['run']) }],
  ['bundle', { run: new Set(['exec']) }],
  ['mise', { run: new Set(['exec', 'x']) }],
  ['deno', { run: new Set<string>(), names: { eval: 'eval' } }],
]);
const EXEC_PREDICATES = new Set(['-exec', '-execdir', '-ok', '-okdir']);

/**
 * An index at or past the end means that no head was found, which is ambiguous. Some callers pass
 * the length as the index to get just that.
 */
const single = (index: number, length: number): CommandHeads =>
  index < length ? { headIndexes: new Set([index]), ambiguous: false } : { headIndexes: new Set(), ambiguous: true };

class HeadSearch {
  readonly #argv: StaticArgv;
  readonly #counter: VisitCounter;

  constructor(argv: StaticArgv, counter: VisitCounter) {
    this.#argv = argv;
    this.#counter = counter;
  }

  /**
   * Peels wrappers and runners in turn until a plain program is left. `npx env A=1 npm exec rm`
   * goes from 0 to 1, over the wrapper to 3, then to 5, where `rm` is no runner and ends the loop.
   */
  find(): CommandHeads {
    const { length } = this.#argv;
    const first = bindWrapperChain(this.#argv, length);
    this.#counter.visits.staticTokens += length;
    const settled = this.#settle(first, 0);
    if (settled) return settled;
    let at = first.index;
    let hasRunner = false;
    let name: string | undefined;
    // Bounded by the number of words, so the search ends even if a step were to gain nothing.
    for (let step = 0; step < length; step++) {
      this.#counter.visits.staticTokens++;
      const inner = bindWrapperChain(this.#argv, 16, at);
      const done = this.#settle(inner, at);
      if (done) return done;
      at = inner.index;
      const next = this.#crossRunner(at);
      if (!next) break;
      // Only a finished answer has `headIndexes`; otherwise `next` is a place to go on from.
      if ('headIndexes' in next) return next;
      hasRunner = true;
      at = next.at;
      name = next.name;
      // A given name ends the search: the word there is a subcommand such as `publish`, not a
      // program to unwrap.
      if (name) break;
    }
    return this.#headAt(at, hasRunner, name);
  }

  /**
   * Behind a runner the head also gets a name: `uv publish` yields index 1 called `twine`. An
   * unknown word, or a place past the end, yields no head and is ambiguous.
   */
  #headAt(at: number, hasRunner: boolean, name: string | undefined): CommandHeads {
    const program = this.#argv[at];
    if (program === undefined) return { headIndexes: new Set(), ambiguous: true };
    if (!name && normalizedProgramName(program) === 'find') return this.#find(at);
    return {
      headIndexes: new Set([at]),
      ...(hasRunner && { headNames: new Map([[at, name ?? normalizedProgramName(program)]]) }),
      ambiguous: false,
    };
  }

  /** What a binding already settles; nothing when the program stands plainly at its index. */
  #settle(binding: WrapperBinding, at: number): CommandHeads | undefined {
    const { length } = this.#argv;
    // Further arguments arrive at run time, so the head is known but the words are not all: `xargs
    // -n 1 rm` gives index 3, ambiguous.
    if (binding.runtimeArgv) return { ...single(binding.index, length), ambiguous: true };
    // the words go to a shell, which runs the first of them
    if (binding.nestedDialect) return { headIndexes: new Set([at, binding.index]), ambiguous: false };
    // The binding could not tell where the command begins, so every word of its range, or else all
    // from `at` on, stays a candidate.
    if (binding.ordinaryAsk || binding.candidateRange) {
      const headRange = binding.candidateRange ?? { from: at, to: length };
      return { headIndexes: new Set(), headRange, ambiguous: true };
    }
    // The wrapper runs a string, so the wrapper itself is the head: `su root -c reboot` gives 0.
    // If the code would lie past the end, there is no head.
    if (binding.code) return binding.index < length ? single(at, length) : single(length, length);
    return undefined;
  }

  #crossRunner(at: number): { at: number; name?: string } | CommandHeads | undefined {
    const program = normalizedProgramName(this.#argv[at] ?? '');
    if (PACKAGE_RUNNERS.has(program)) return this.#packageRunner(at);
    const runner = runners.get(program);
    if (!runner) return undefined;
    const subcommandAt = skipLeadingOptions(this.#argv, at);
    const subcommand = this.#argv[subcommandAt];
    if (subcommand === undefined) return { headIndexes: new Set(), ambiguous: true };
    // `Object.hasOwn` keeps a subcommand such as `constructor` from finding an inherited property.
    const name = runner.names && Object.hasOwn(runner.names, subcommand) ? runner.names[subcommand] : undefined;
    if (name === 'eval')
      return single(subcommandAt + 1 < this.#argv.length ? at : this.#argv.length, this.#argv.length);
    if (name) return { at: subcommandAt, name };
    // Any other subcommand belongs to the runner itself: in `npm install x` the head is `npm`.
    if (!runner.run.has(subcommand)) return single(at, this.#argv.length);
    let next = subcommandAt + 1;
    // Also passes over `--`, and stops at an unknown word, which #headAt then reports as
    // ambiguous.
    while (this.#argv[next]?.startsWith('-')) next++;
    return { at: next };
  }

  #packageRunner(at: number): { at: number } | CommandHeads {
    const { length } = this.#argv;
    for (let i = at + 1; i < length; i++) {
      const word = this.#argv[i];
      if (word === undefined) return { headIndexes: new Set(), ambiguous: true };
      if (word === '--') return { at: i + 1 };
      if (!word.startsWith('-')) return { at: i };
      if (/^(?:-c|--call)(?:=|$)/.test(word)) return single(word.includes('=') || i + 1 < length ? at : length, length);
      // Takes a value, which is skipped with it: `npx -p typescript tsc` goes on at 3, not at 2.
      if (word === '-p' || word === '--package') i++;
      else if (!/^(?:-p|--package)=/.test(word) && !PACKAGE_FLAGS.has(word)) {
        // `npx --odd a b` gives head 0 and the range 2 to 4, as either word may be the program.
        return { headIndexes: new Set([at]), headRange: { from: i + 1, to: length }, ambiguous: true };
      }
    }
    return { headIndexes: new Set(), ambiguous: true };
  }

  #find(at: number): CommandHeads {
    const { length } = this.#argv;
    const starts = this.#argv.flatMap((word, i) => (i > at && EXEC_PREDICATES.has(word ?? '') ? [i + 1] : []));
    const headIndexes = new Set([at]);
    // The range runs from the first predicate to the end, so it covers later ones too: `find .
    // -exec rm {} ;` gives head 0 and the range 3 to 6.
    const [from] = starts;
    if (from === undefined) return { headIndexes, ambiguous: false };
    const hasProgram = from < length && this.#argv[from] !== undefined;
    return { headIndexes, ...(hasProgram && { headRange: { from, to: length } }), ambiguous: true };
  }
}

export const findCommandHeads = (
  argv: StaticArgv,
  counter: VisitCounter = { visits: { staticTokens: 0 } },
): CommandHeads => new HeadSearch(argv, counter).find();

/** Every position that may hold a program. */
export function possibleHeads(heads: CommandHeads): number[] {
  // Without a range both ends are 0 and add nothing. The set drops a head that also lies in the
  // range: head 0 with the range 3 to 6 gives 0, 3, 4, 5.
  const { from = 0, to = 0 } = heads.headRange ?? {};
  return [...new Set([...heads.headIndexes, ...Array.from({ length: to - from }, (_, i) => from + i)])];
}
