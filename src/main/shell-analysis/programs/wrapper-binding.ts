// Finds the program behind a chain of wrappers, from the words alone. Where the words do not settle it, the answer says
// from which word on anything may be the command.
import type { StaticArgv, WrapperBinding } from '../contracts.ts';
import { normalizedProgramName } from './program-names.ts';
import { type WrapperSpec, wrapperSpecs } from './wrapper-specs.ts';

/**
 * Blanks, quotes and operators that make a shell read a word as more than one plain word.
 */
const SHELL_SIGNS = /[\s;&|<>$`\\(){}[\]*?!~'"]/;

/** Thrown where reading on would be a guess. */
class Uncertain {
  /**
   * The first index from which a word may be the command.
   */
  readonly from: number;

  constructor(from: number) {
    this.from = from;
  }
}

class WrapperChain {
  readonly #argv: StaticArgv;
  #ordinaryAsk: string | undefined;
  #runtimeArgv = false;
  /**
   * Infinity means that no word is in doubt. It can just go down, so the widest range of
   * candidates wins.
   */
  #inspectFrom = Infinity;

  constructor(argv: StaticArgv) {
    this.#argv = argv;
  }

  /**
   * A doubt ends the reading but not the answer: the index becomes the length of argv, and
   * candidateRange says where to look instead. Its start is cut to the length because a doubt
   * about the last word points one past it.
   */
  bind(maxWrappers: number, start: number): WrapperBinding {
    const end = this.#argv.length;
    let binding: Pick<WrapperBinding, 'index' | 'code' | 'nestedDialect'>;
    try {
      binding = this.#follow(maxWrappers, start);
    } catch (error) {
      if (!(error instanceof Uncertain)) throw error;
      this.#inspectFrom = Math.min(this.#inspectFrom, error.from);
      binding = { index: end };
    }
    return {
      ...binding,
      ...(this.#ordinaryAsk && { ordinaryAsk: this.#ordinaryAsk }),
      ...(this.#runtimeArgv && { runtimeArgv: true }),
      ...(this.#inspectFrom !== Infinity && { candidateRange: { from: Math.min(this.#inspectFrom, end), to: end } }),
    };
  }

  /**
   * Returns the error instead of throwing it, so that callers write the throw and the compiler
   * sees the path end. The first reason is kept.
   */
  #giveUp(reason: string, from: number): Uncertain {
    this.#ordinaryAsk ??= reason;
    return new Uncertain(from);
  }

  /**
   * Moves from wrapper to wrapper until a word has no spec. For `exec nice ls` it passes 0 and 1
   * and answers 2. A chain that runs out of words answers the length of argv.
   */
  #follow(maxWrappers: number, start: number): Pick<WrapperBinding, 'index' | 'code' | 'nestedDialect'> {
    let at = start;
    for (let count = 0; count < maxWrappers && at < this.#argv.length; count++) {
      const program = this.#argv[at];
      if (program === undefined) throw this.#giveUp('opaque wrapper command binding', at + 1);
      const spec = wrapperSpecs.get(normalizedProgramName(program));
      if (!spec) return { index: at };
      if (spec.runtimeArgv) this.#runtimeArgv = true;
      const read = new WrapperArguments(this.#argv, spec, at + 1, (reason, from) => this.#giveUp(reason, from)).read();
      this.#inspectFrom = Math.min(this.#inspectFrom, read.inspectFrom);
      // Program text in an option ends the chain, whatever stands behind it.
      if (read.code !== undefined) return { index: read.code, code: { range: { from: read.code, to: read.code + 1 } } };
      at = read.at;
      if (read.isShell && at < this.#argv.length) return this.#shellWords(at);
    }
    // Reached when the limit or the words ran out. A plain command right at the limit is still
    // accepted; one more wrapper or an unknown word is not.
    const next = this.#argv[at];
    if (at < this.#argv.length && (next === undefined || wrapperSpecs.has(normalizedProgramName(next)))) {
      throw this.#giveUp('wrapper analysis limit exceeded', at);
    }
    return { index: at };
  }

  #shellWords(at: number): Pick<WrapperBinding, 'index' | 'code' | 'nestedDialect'> {
    const words = this.#argv.slice(at);
    // Records the reason without throwing, because the code range is still known: it covers the
    // rest of the words.
    if (words.includes(undefined)) this.#ordinaryAsk ??= 'opaque wrapper code binding';
    const isCode = words.some((word) => word === undefined || SHELL_SIGNS.test(word));
    return isCode
      ? { index: at, code: { range: { from: at, to: this.#argv.length } } }
      : { index: at, nestedDialect: true };
  }
}

/** The words of one wrapper, up to the command that it runs. */
class WrapperArguments {
  readonly #argv: StaticArgv;
  readonly #spec: WrapperSpec;
  readonly #giveUp: (reason: string, from: number) => Uncertain;
  #at: number;
  /**
   * `true` takes any word, a pattern just a matching one. It is cleared once the operand is read
   * or an option makes it needless.
   */
  #operand: true | RegExp | undefined;
  #operandAt: number | undefined;
  #code: number | undefined;
  #isShell: boolean;
  #readsOptions = true;
  #inspectFrom = Infinity;

  constructor(argv: StaticArgv, spec: WrapperSpec, at: number, giveUp: (reason: string, from: number) => Uncertain) {
    this.#argv = argv;
    this.#spec = spec;
    this.#at = at;
    this.#giveUp = giveUp;
    this.#operand = spec.operand;
    this.#isShell = Boolean(spec.shell);
  }

  read() {
    while (this.#at < this.#argv.length && this.#readWord(this.#argv[this.#at])) {
      // the next word
    }
    return { at: this.#at, code: this.#code, isShell: this.#isShell, inspectFrom: this.#inspectFrom };
  }

  /** Answers false where the command begins. */
  #readWord(word: string | undefined): boolean {
    if (word === undefined) {
      if (this.#code === undefined) throw this.#giveUp('opaque wrapper command binding', this.#at + 1);
      // Once the code is known, the doubt starts at that word and not behind the unknown one.
      throw this.#giveUp('opaque wrapper argument binding', this.#code);
    }
    if (this.#readsOptions && word.startsWith('-') && (word !== '-' || this.#spec.flags?.has('-'))) {
      return this.#readOption(word);
    }
    // A word that does not match the pattern leaves the operand open and is tried as an assignment
    // or as the command.
    if (this.#operand && (this.#operand === true || this.#operand.test(word))) return this.#readOperand();
    if (this.#spec.assignments && /^[A-Za-z_]\w*=/.test(word)) return this.#skip(1);
    // env takes any word with "=" for an assignment, whatever its name looks like
    if (this.#spec.assignments && word.includes('=')) throw this.#giveUp('opaque wrapper command binding', this.#at);
    // Behind program text the other words are arguments and are passed over; without it, the
    // command begins here.
    return this.#code !== undefined && this.#skip(1);
  }

  #skip(words: number): true {
    this.#at += words;
    return true;
  }

  #readOperand(): boolean {
    this.#operandAt = this.#at;
    this.#operand = undefined;
    this.#at++;
    // False ends the reading with #at already behind the operand, so the next word is the command
    // even if it starts with a dash.
    return Boolean(this.#spec.optionsAfterOperand) || this.#code !== undefined;
  }

  #readOption(word: string): boolean {
    const { flags, flagPattern, values, code, boundary } = this.#spec;
    if (word === '--') {
      // Unless "--" is a boundary for this wrapper, an operand is still expected behind it.
      this.#readsOptions = false;
      if (boundary?.has('--')) {
        this.#operand = undefined;
        this.#isShell = false;
      }
      return this.#skip(1);
    }
    if (word === '-' || (flagPattern?.test(word) && !values?.has(word) && !code?.has(word))) return this.#skip(1);
    if (word === '--help' || word === '--version') return this.#noCommand();
    const equals = word.indexOf('=');
    if (word.startsWith('--')) {
      const name = equals < 0 ? word : word.slice(0, equals);
      const takesValue = values?.has(name) || code?.has(name);
      // An unlisted long option with "=" brings its value along, so the position of the command
      // stays certain.
      if (equals >= 0 && !takesValue) return this.#skip(1);
      return this.#readName(name, equals >= 0) ?? this.#skip(1);
    }
    // Names of several letters behind one dash must be matched whole before they are split into
    // single letters.
    if (flags?.has(word) && word.length > 2) return this.#skip(1);
    for (let i = 1; i < word.length; i++) {
      const done = this.#readName(`-${word[i]}`, i + 1 < word.length);
      if (done !== undefined) return done;
    }
    return this.#skip(1);
  }

  #noCommand(): false {
    // Moving to the end makes the chain answer that no command follows.
    this.#at = this.#argv.length;
    return false;
  }

  /** Reads one option; answers nothing when the rest of its cluster is still to be read. */
  #readName(name: string, hasMore: boolean): boolean | undefined {
    const { flags, values, code, boundary, direct, noCommand, alternateFlags } = this.#spec;
    if (noCommand?.has(name)) return this.#noCommand();
    if (boundary?.has(name)) {
      // Returns undefined so that the letters left in the cluster are still read.
      this.#readsOptions = false;
      this.#isShell = false;
      return undefined;
    }
    if (direct?.has(name)) this.#operand = undefined;
    const isCode = Boolean(code?.has(name));
    if (!isCode && !values?.has(name)) {
      if (flags?.has(name)) return undefined;
      // An unknown option may or may not take the next word, so the doubt begins at the operand or
      // code already read, otherwise at the next word.
      throw this.#giveUp('unsupported wrapper option', this.#operandAt ?? this.#code ?? this.#at + 1);
    }
    // With -n taking a value, -n5 holds it in the same word and uses up one word, while -n 5 uses
    // up two.
    const valueAt = hasMore ? this.#at : this.#at + 1;
    if (this.#argv[valueAt] === undefined) {
      throw this.#giveUp(isCode ? 'opaque wrapper code binding' : 'opaque wrapper option binding', this.#at + 1);
    }
    if (isCode && this.#code !== undefined) throw this.#giveUp('ambiguous wrapper code binding', this.#code);
    if (isCode) this.#code = valueAt;
    // The value in a word of its own may be read another way, so it is marked as a candidate while
    // the reading goes on.
    if (alternateFlags?.has(name) && !hasMore) this.#inspectFrom = Math.min(this.#inspectFrom, valueAt);
    return this.#skip(hasMore ? 1 : 2);
  }
}

export const bindWrapperChain = (argv: StaticArgv, maxWrappers = 16, start = 0): WrapperBinding =>
  new WrapperChain(argv).bind(maxWrappers, start);
