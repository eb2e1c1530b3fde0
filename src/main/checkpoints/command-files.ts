/*
 * Walks from a command line to the files that decide what it does, and collects their paths. Each
 * simple command is sorted by its program; package scripts and makefile recipes yield further
 * command lines, which go back through `resolveCommandFiles`. One instance gathers the result of
 * the whole walk in `paths` and `unresolved`, so both are complete only once the outermost call
 * has settled. `unresolved` is never reset: it means that `paths` may not be the full answer. A
 * set of visited keys ends cycles and limits the work.
 */
import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isRecord } from '../../shared/is-record.ts';
import { commandName } from '../shell-analysis/programs/program-names.ts';
import { canonicalCheckpointPath } from './checkpoint-file.ts';
import {
  interpreterOptions,
  MAKE_OPTIONS,
  OTHER_PACKAGE_FLAGS,
  PACKAGE_MANAGER_OPTIONS,
  parseLeadingOptions,
} from './command-options.ts';
import { parseMakefile } from './makefile.ts';
import { captureTerminalBaseline } from './terminal-baseline.ts';

// Which files a command line would run, or take its instructions from: scripts, package scripts, recipes of makefiles.

/** One simple command of a command line. */
export interface CommandLeaf {
  readonly argv: readonly string[];
  /**
   * Runs parallel to `argv`, so index 0 belongs to the program itself.
   */
  readonly argvHasExpandableDollar: readonly boolean[];
  readonly hasExpansion: boolean;
  readonly strippedWrappers: readonly string[];
  /**
   * Needed beside `argv` because options of a stripped wrapper, such as the folder given to `env
   * -C`, are looked for here.
   */
  readonly raw: string;
}

interface LeafListing {
  readonly leaves: readonly CommandLeaf[];
  readonly parseError: boolean;
}

export type ListLeafCommands = (text: string) => LeafListing | Promise<LeafListing>;

/**
 * Shared by command lines, package scripts and make goals of one instance. A new key after the
 * 256th is not followed and sets `unresolved`.
 */
const VISIT_BUDGET = 256;

export class CommandFiles {
  readonly paths = new Set<string>();
  /** The command also does something that cannot be followed from here. */
  unresolved = false;
  readonly #visited = new Set<string>();
  readonly #listLeafCommands: ListLeafCommands;

  constructor(listLeafCommands: ListLeafCommands) {
    this.#listLeafCommands = listLeafCommands;
  }

  /** Programs of the project itself are followed where a script of the project names them. */
  async resolveCommandFiles(command: string, cwd: string, followScripts = false): Promise<void> {
    if (!this.#visit(`command:${cwd}${command}`)) return;
    const { leaves, parseError } = await this.#listLeafCommands(command);
    if (parseError) this.unresolved = true;
    for (const leaf of leaves) await this.#followLeaf(leaf, cwd, followScripts);
  }

  #visit(key: string): boolean {
    // A repeated key is no gap, since its files are already being collected. This ends a script
    // that calls itself, such as `"a": "npm run a"`.
    if (this.#visited.has(key)) return false;
    if (this.#visited.size >= VISIT_BUDGET) {
      this.unresolved = true;
      return false;
    }
    this.#visited.add(key);
    return true;
  }

  #add(cwd: string, path: string): void {
    // An absolute `path` overrides `cwd`, and the canonical form makes two spellings of one file a
    // single entry.
    this.paths.add(canonicalCheckpointPath(resolve(cwd, path)));
  }

  async #followLeaf(leaf: CommandLeaf, cwd: string, followScripts: boolean): Promise<void> {
    const { argv, argvHasExpandableDollar, hasExpansion, strippedWrappers, raw } = leaf;
    // An expansion in an argument does not end the walk, as the program can still be known; only
    // an expandable program name does.
    if (hasExpansion || argvHasExpandableDollar.some(Boolean)) this.unresolved = true;
    const [program, ...words] = argv;
    if (program === undefined || argvHasExpandableDollar[0]) return;
    const name = commandName(program);
    const changesFolder = strippedWrappers.includes('env') && /(?:^|\s)(?:-C|--chdir)/.test(raw);
    // The other commands of the line are still resolved against the old `cwd`, so their paths may
    // be wrong and the result has to count as incomplete.
    if (name === 'cd' || changesFolder) {
      this.unresolved = true;
      return;
    }
    // A name with a separator is a path. A bare name may also mean a program in
    // `node_modules/.bin`: package managers put that folder on the search path for scripts, but a
    // typed command depends on the user's own.
    if (/[/\\]/.test(program)) this.#add(cwd, program);
    else if (await exists(localProgram(cwd, program))) {
      if (followScripts) this.#add(cwd, localProgram(cwd, program));
      else this.unresolved = true;
    }

    const options = interpreterOptions(name);
    if (options) {
      const parsed = parseLeadingOptions(options, words);
      // `words` lacks the program, so its indexes are one below those of `argv`. For `bash -e
      // run.sh`, `next` is 1 and the script is `words[1]`, but `argv[2]`. Program text given
      // inline, as with `bash -c`, is no known option and ends up unresolved.
      if (!parsed) this.unresolved = true;
      else if (words[parsed.next] !== undefined && !argvHasExpandableDollar[parsed.next + 1]) {
        this.#add(cwd, words[parsed.next]!);
      }
      return;
    }
    switch (name) {
      case 'make':
      case 'gmake':
        return this.#resolveMakeTargets(cwd, words, followScripts);
      case 'npm':
      case 'pnpm':
      case 'yarn':
      case 'bun':
        return this.#followPackageManager(name, cwd, words);
      case 'npx': {
        const parsed = parseLeadingOptions(PACKAGE_MANAGER_OPTIONS, words);
        const operand = parsed && words[parsed.next];
        // The local program is noted even if it does not exist yet. The result stays unresolved
        // regardless, because npx can also fetch a package from elsewhere.
        if (operand && !operand.startsWith('-')) this.#add(cwd, localProgram(cwd, operand));
        this.unresolved = true;
        return;
      }
      case 'eval':
      case 'exec':
      case 'sudo':
      case 'xargs':
        this.unresolved = true;
    }
  }

  async #followPackageManager(name: string, cwd: string, words: readonly string[]): Promise<void> {
    const parsed = parseLeadingOptions(PACKAGE_MANAGER_OPTIONS, words);
    // All words are searched, also those meant for the script, so `npm test -- -w` counts as
    // unresolved too. The script of this folder is followed nonetheless.
    if (!parsed || words.some((word) => OTHER_PACKAGE_FLAGS.test(word))) this.unresolved = true;
    if (!parsed) return;
    const [first, ...rest] = words.slice(parsed.next);
    if (first === undefined) return;
    if (first === 'exec' || first === 'x') {
      const program = rest.find((word) => word !== '--');
      if (program !== undefined) this.#add(cwd, localProgram(cwd, program));
      this.unresolved = true;
      return;
    }
    const isRun = first === 'run' || first === 'run-script';
    // npm runs just these four names without `run`. For the other managers the first word may be a
    // script, so `pnpm install` is looked up as one and is unresolved if package.json has no such
    // entry.
    const isScript = name !== 'npm' || ['start', 'test', 'stop', 'restart'].includes(first);
    const script = isRun ? rest[0] : isScript ? first : undefined;
    if (script !== undefined && !script.startsWith('-')) await this.#resolvePackageScript(cwd, script);
  }

  async #resolvePackageScript(folder: string, script: string): Promise<void> {
    const file = join(folder, 'package.json');
    if (!this.#visit(`package:${file}:${script}`)) return;
    if (!(await exists(file))) {
      this.unresolved = true;
      return;
    }
    this.#add(folder, file);
    const text = await captureTerminalBaseline(canonicalCheckpointPath(file)).catch(() => undefined);
    if (typeof text !== 'string') return;
    const scripts = scriptsIn(text);
    if (typeof scripts?.[script] !== 'string') {
      this.unresolved = true;
      return;
    }
    // The manager runs the `pre` and `post` scripts around the named one, so they count as well.
    // `hasOwn` keeps inherited object members from passing for scripts.
    for (const name of [`pre${script}`, script, `post${script}`]) {
      const command = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
      if (typeof command === 'string') await this.resolveCommandFiles(command, folder, true);
    }
  }

  async #resolveMakeTargets(cwd: string, words: readonly string[], followScripts: boolean): Promise<void> {
    const parsed = parseLeadingOptions(MAKE_OPTIONS, words);
    const goals = parsed ? words.slice(parsed.next) : [];
    // An assignment such as `CC=gcc` can change what the recipes run, so nothing is followed then.
    if (!parsed || goals.some((goal) => goal.startsWith('-') || goal.includes('='))) {
      this.unresolved = true;
      return;
    }
    let folder = cwd;
    let named: string | undefined;
    // Repeated `-C` options build on each other: `-C a -C b` ends in `a/b`. The makefile is
    // resolved only after the loop, so `-f x.mk -C sub` means `sub/x.mk`.
    for (const { flag, value } of parsed.options) {
      if (flag === '-C') folder = resolve(folder, value!);
      if (flag === '-f') named = value;
    }
    // The order is that of GNU make, and the first name that exists wins.
    const makefile = await firstExisting(
      (named === undefined ? ['GNUmakefile', 'makefile', 'Makefile'] : [named]).map((name) => resolve(folder, name)),
    );
    if (makefile === undefined) {
      this.unresolved = true;
      return;
    }
    this.#add(folder, makefile);
    const text = await captureTerminalBaseline(canonicalCheckpointPath(makefile)).catch(() => undefined);
    if (typeof text !== 'string') return;
    const { rules, isPartial } = parseMakefile(text);
    if (isPartial) this.unresolved = true;

    const visitGoal = async (goal: string): Promise<void> => {
      const rule = rules.get(goal);
      // A dependency without a rule is usually a plain source file, so it is passed over without
      // setting `unresolved`.
      if (!rule || !this.#visit(`make:${makefile}:${goal}`)) return;
      for (const dependency of rule.dependencies) {
        if (/[$%*?]/.test(dependency)) this.unresolved = true;
        else await visitGoal(dependency);
      }
      // make gives each recipe line its own shell, so every line starts again in `folder`.
      for (const line of rule.recipe) await this.resolveCommandFiles(line, folder, followScripts);
    };
    // Without goals make builds the first target, but special ones such as `.PHONY` do not count.
    const firstTarget = [...rules.keys()].find((target) => !target.startsWith('.'));
    for (const goal of goals.length > 0 ? goals : [firstTarget]) if (goal !== undefined) await visitGoal(goal);
  }
}

const localProgram = (folder: string, program: string) => join(folder, 'node_modules', '.bin', program);

/**
 * `lstat` does not follow links, so a dangling link exists here; any error counts as absence.
 */
const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

async function firstExisting(paths: readonly string[]): Promise<string | undefined> {
  for (const path of paths) if (await exists(path)) return path;
  return undefined;
}

/**
 * Broken JSON and a missing or malformed `scripts` give the same answer, which the caller turns
 * into `unresolved`.
 */
function scriptsIn(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    const scripts = isRecord(value) ? value['scripts'] : undefined;
    return isRecord(scripts) ? scripts : undefined;
  } catch {
    return undefined;
  }
}
