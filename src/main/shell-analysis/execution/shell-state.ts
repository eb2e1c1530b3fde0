// Where and with what a command would run, as far as the text settles it.
import { homedir } from 'node:os';
import path from 'node:path';
import type { ShellDialect, ShellStatement } from '../syntax/command-model.ts';
import type { ProjectedState } from '../contracts.ts';
import { WALK_LIMITS } from '../limits.ts';

/** The shell sets these by itself, and always to numbers. */
const NUMERIC = new Set(['?', '#', '$', '!', 'RANDOM', 'SECONDS', 'LINENO', 'UID', 'EUID', 'PPID', 'SHLVL', 'OPTIND']);
const MAX_LINKS = 40;

export class ShellState {
  readonly dialect: ShellDialect;
  cwd: string | null;
  previousCwd: string | null = null;
  directoryStack: (string | null)[] = [];
  /** Without a value: set, but nobody knows to what. */
  readonly variables: Map<string, string | undefined>;
  /** Unknown values that are numbers for sure. */
  readonly numbers: Set<string>;
  readonly exported: Set<string>;
  readonly arrays: Map<string, readonly (string | undefined)[] | undefined>;
  readonly functions: Map<string, ShellStatement>;
  readonly unsetVariables: Set<string>;
  /** What the text itself has changed. */
  readonly assigned: Set<string>;
  /** The arguments of a function or script; absent when they are not known. */
  positional: readonly (string | undefined)[] | undefined;
  /** Links that the text makes: later paths lead through them before they exist. */
  readonly links: Map<string, string>;

  private constructor(dialect: ShellDialect, cwd: string | null, from?: ShellState) {
    this.dialect = dialect;
    this.cwd = cwd;
    this.variables = new Map(from?.variables);
    this.numbers = new Set(from?.numbers);
    this.exported = new Set(from?.exported);
    this.arrays = new Map(from?.arrays);
    this.functions = new Map(from?.functions);
    this.unsetVariables = new Set(from?.unsetVariables);
    this.assigned = new Set(from?.assigned);
    this.links = new Map(from?.links);
  }

  static start(
    dialect: ShellDialect,
    cwd: string | null,
    environment: Readonly<Record<string, string | undefined>>,
  ): ShellState {
    const state = new ShellState(dialect, cwd);
    for (const [name, value] of Object.entries({ HOME: homedir(), ...environment })) {
      if (value === undefined) continue;
      state.variables.set(name, value);
      state.exported.add(name);
    }
    state.#bindCwd();
    return state;
  }

  copy(): ShellState {
    const state = new ShellState(this.dialect, this.cwd, this);
    state.previousCwd = this.previousCwd;
    state.directoryStack = [...this.directoryStack];
    state.positional = this.positional;
    return state;
  }

  /** What another program gets of it. */
  nested(dialect: ShellDialect, projected?: ProjectedState): ShellState {
    const state = new ShellState(dialect, projected ? projected.cwd : this.cwd);
    const environment = projected?.environment ?? this.exportedEnvironment();
    for (const [name, value] of environment) {
      state.variables.set(name, value);
      state.exported.add(name);
      if (this.numbers.has(name) && value === undefined) state.numbers.add(name);
      if (this.assigned.has(name)) state.assigned.add(name);
    }
    for (const name of projected?.unsetVariables ?? this.unsetVariables) state.unsetVariables.add(name);
    for (const [link, target] of this.links) state.links.set(link, target);
    state.#bindCwd();
    return state;
  }

  #bindCwd(): void {
    this.variables.set('PWD', this.cwd ?? undefined);
    this.unsetVariables.delete('PWD');
  }

  exportedEnvironment(): Map<string, string | undefined> {
    return new Map(
      [...this.exported].filter((name) => this.variables.has(name)).map((name) => [name, this.variables.get(name)]),
    );
  }

  isNumber(name: string): boolean {
    const value = this.variables.get(name);
    if (value !== undefined) return /^[+-]?\d+$/.test(value);
    return NUMERIC.has(name) || this.numbers.has(name) || this.unsetVariables.has(name);
  }

  assign(name: string, value: string | undefined, isNumber = false): void {
    const known = value !== undefined && value.length > WALK_LIMITS.valueLength ? undefined : value;
    this.variables.set(name, known);
    this.unsetVariables.delete(name);
    this.arrays.delete(name);
    this.assigned.add(name);
    if (known === undefined && isNumber) this.numbers.add(name);
    else this.numbers.delete(name);
  }

  assignArray(name: string, values: readonly (string | undefined)[] | undefined): void {
    this.assign(name, values?.[0]);
    this.arrays.set(name, values);
  }

  unset(name: string): void {
    this.variables.delete(name);
    this.numbers.delete(name);
    this.arrays.delete(name);
    this.exported.delete(name);
    this.unsetVariables.add(name);
    this.assigned.add(name);
  }

  changeDirectory(cwd: string | null): void {
    this.previousCwd = this.cwd;
    this.cwd = cwd;
    this.#bindCwd();
  }

  /** The path with the links resolved that the text has made so far; nothing when it meets none. */
  throughLinks(target: string): string | undefined {
    if (this.links.size === 0 || (!path.isAbsolute(target) && this.cwd === null)) return undefined;
    let pending = path.isAbsolute(target) ? target : `${this.cwd}/${target}`;
    for (let hops = 0; hops < MAX_LINKS; hops++) {
      const names = pending.split('/').filter((name) => name && name !== '.');
      let at = '/';
      let next: string | undefined;
      for (const [index, name] of names.entries()) {
        at = path.join(at, name);
        const link = this.links.get(at);
        if (link === undefined) continue;
        next = [path.resolve(path.dirname(at), link), ...names.slice(index + 1)].join('/');
        break;
      }
      if (next === undefined) return hops > 0 ? pending : undefined;
      pending = next;
    }
    return pending;
  }

  /** Two states with one key lead to the same judgements. */
  key(): string {
    const assigned = [...this.assigned].sort();
    return JSON.stringify([
      [this.cwd, this.previousCwd, this.directoryStack, this.positional],
      assigned.map((name) => [name, this.variables.get(name), this.numbers.has(name), this.arrays.get(name)]),
      [...this.functions].map(([name, body]) => [name, body.source.start, body.source.raw.length]),
      [...this.links],
    ]);
  }

  /** This state after one more round of a loop: what differs from the state before is unknown. */
  joined(before: ShellState): ShellState {
    const state = this.copy();
    for (const name of this.assigned) {
      if (this.variables.get(name) === before.variables.get(name)) continue;
      state.assign(name, undefined, this.isNumber(name) && before.isNumber(name));
    }
    return state;
  }
}
