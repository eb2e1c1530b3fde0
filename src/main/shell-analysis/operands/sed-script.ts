// Reads sed scripts by their whole grammar, because a script can write files and run commands in places that a look
// for "w" or "e" would not find.
import type { PathEffect } from '../contracts.ts';

export interface SedScriptScan {
  hasWriteOrExec: boolean;
  fileOperands: { value: string; effect: PathEffect }[];
  execCommands: string[];
  /** Text runs that only exists while sed runs, or the script cannot be read for sure. */
  hasDynamicExec: boolean;
}

export interface SedSubstitution {
  mutating: boolean;
  writesFile: boolean;
  next: number;
}

const PLAIN = 'dDgGhHnNpPxzF=';
const SUBSTITUTION_FLAGS = /[\dgpiImM \t]/;

/** The index behind the closing delimiter, which means nothing inside brackets. */
function skipDelimited(script: string, start: number, delimiter: string, isRegex: boolean): number | undefined {
  for (let i = start; i < script.length; i++) {
    const character = script[i]!;
    if (character === delimiter) return i + 1;
    if (character === '\\') i++;
    else if (isRegex && character === '[') i = skipBrackets(script, i);
  }
  return undefined;
}

/** The index of the "]" that closes the brackets; the last character where none does. */
function skipBrackets(script: string, open: number): number {
  let i = script[open + 1] === '^' ? open + 2 : open + 1;
  if (script[i] === ']') i++;
  for (; i < script.length && script[i] !== ']'; i++) {
    const name = /^\[([:.=])/.exec(script.slice(i, i + 2))?.[1];
    const end = name ? script.indexOf(`${name}]`, i + 2) : -1;
    if (end >= 0) i = end + 1;
  }
  return i;
}

class SedScript {
  readonly #script: string;
  #at: number;
  readonly result: SedScriptScan = {
    hasWriteOrExec: false,
    fileOperands: [],
    execCommands: [],
    hasDynamicExec: false,
  };

  constructor(script: string, at = 0) {
    this.#script = script;
    this.#at = at;
  }

  scan(): SedScriptScan {
    for (;;) {
      this.#skip(/[\s;]/);
      if (this.#at >= this.#script.length) return this.result;
      this.#command();
    }
  }

  #skip(characters: RegExp): void {
    while (this.#at < this.#script.length && characters.test(this.#script[this.#at]!)) this.#at++;
  }

  #delimited(delimiter: string, isRegex: boolean): boolean {
    const next = skipDelimited(this.#script, this.#at, delimiter, isRegex);
    this.#at = next ?? this.#script.length;
    return next !== undefined;
  }

  #address(): void {
    const character = this.#script[this.#at];
    if (character === '/' || character === '\\') {
      this.#at += character === '\\' ? 2 : 1;
      this.#delimited(character === '/' ? '/' : (this.#script[this.#at - 1] ?? '/'), true);
      this.#skip(/[IM]/);
    } else this.#skip(/[\d$+~]/);
  }

  #restOfLine(): string {
    const end = this.#script.indexOf('\n', this.#at);
    const text = this.#script.slice(this.#at, end < 0 ? undefined : end);
    this.#at = end < 0 ? this.#script.length : end + 1;
    return text;
  }

  #command(): void {
    do {
      this.#skip(/[\s,]/);
      this.#address();
      this.#skip(/\s/);
    } while (this.#script[this.#at] === ',');
    this.#skip(/[\s!]/);
    const letter = this.#script[this.#at++];
    if (letter === undefined || '{}'.includes(letter) || PLAIN.includes(letter)) return;
    if (letter === '#') this.#restOfLine();
    else if ('lLqQ'.includes(letter)) this.#skip(/[\s\d]/);
    else if (':btTv'.includes(letter)) {
      this.#skip(/[ \t]/);
      this.#skip(/[^\s;]/);
    } else if ('aic'.includes(letter)) this.#text();
    else if ('wWrR'.includes(letter)) this.#file(letter.toLowerCase() === 'w' ? 'write' : 'read');
    else if (letter === 'e') this.#execute();
    else if (letter === 's') this.#substitution();
    else if (letter === 'y') {
      const delimiter = this.#script[this.#at++] ?? '';
      this.#delimited(delimiter, false);
      this.#delimited(delimiter, false);
    } else this.#unreadable();
  }

  /** The text of a, i and c ends with the first line that no backslash continues. */
  #text(): void {
    while (/(?:^|[^\\])(?:\\\\)*\\$/.test(this.#restOfLine()) && this.#at < this.#script.length);
  }

  #file(effect: PathEffect): void {
    this.result.hasWriteOrExec = true;
    const value = this.#restOfLine().trim();
    if (value) this.result.fileOperands.push({ value, effect });
  }

  #execute(): void {
    this.result.hasWriteOrExec = true;
    const command = this.#restOfLine().trim();
    if (command) this.result.execCommands.push(command);
    else this.result.hasDynamicExec = true;
  }

  #unreadable(): void {
    this.result.hasWriteOrExec = true;
    this.result.hasDynamicExec = true;
    this.#at = this.#script.length;
  }

  #substitution(): void {
    const { mutating, writesFile } = this.substitute();
    if (!mutating) return;
    if (writesFile) return this.#file('write');
    this.result.hasWriteOrExec = true;
    this.result.hasDynamicExec = true;
  }

  /** Reads behind the "s"; any character but a backslash and a line feed may be the delimiter, a blank too. */
  substitute(): SedSubstitution {
    const delimiter = this.#script[this.#at++];
    const isWhole =
      delimiter !== undefined &&
      !'\\\n'.includes(delimiter) &&
      this.#delimited(delimiter, true) &&
      this.#delimited(delimiter, false);
    if (isWhole) this.#skip(SUBSTITUTION_FLAGS);
    const flag = isWhole ? this.#script[this.#at] : undefined;
    const mutating = flag === 'w' || flag === 'e';
    if (mutating) this.#at++;
    return { mutating, writesFile: flag === 'w', next: this.#at };
  }
}

export const scanSedScript = (script: string): SedScriptScan => new SedScript(script).scan();

/** The substitution whose "s" stands at `index`. */
export const scanSedSubstitution = (script: string, index: number): SedSubstitution =>
  new SedScript(script, index + 1).substitute();
