// Reads `test`, `[ ... ]` and `[[ ... ]]`: which operands are paths, and whether the answer is known beforehand.
import type { ShellDialect, ShellWord } from '../syntax/command-model.ts';
import { isSingleFieldWord } from '../syntax/shell-words.ts';

export type TestCommandForm = 'bracket' | 'test' | 'double-bracket';
type TestStatus = 'success' | 'failure' | 'unknown';

export type TestExpression =
  | {
      ok: true;
      /**
       * Both sets hold indices into the whole word list, where the command name is 0. A file
       * operand goes into the paths and its operator into the data, so no index is in both.
       */
      expression: { status: TestStatus; dataIndices: Set<number>; pathIndices: Set<number> };
    }
  | { ok: false; error: { reason: string; operandIndex?: number } };

interface Operand {
  index: number;
  value: string | undefined;
}

interface Reading {
  status: TestStatus;
  data: Operand[];
  paths: Operand[];
}

const FILE_OPERATORS = new Set('abcdefghkLprsuwxGNOS'.split('').map((letter) => `-${letter}`));
const STRING_COMPARISONS = new Set(['=', '==', '!=', '<', '>']);
const FILE_COMPARISONS = new Set(['-nt', '-ot', '-ef']);
/**
 * Bigints keep large operands exact: as plain numbers, 9007199254740993 and 9007199254740992 would
 * compare as equal.
 */
const INTEGER_COMPARISONS: Record<string, (a: bigint, b: bigint) => boolean> = {
  '-eq': (a, b) => a === b,
  '-ne': (a, b) => a !== b,
  '-lt': (a, b) => a < b,
  '-le': (a, b) => a <= b,
  '-gt': (a, b) => a > b,
  '-ge': (a, b) => a >= b,
};

/**
 * Thrown from any depth of the reading and turned into an error result by `parseTestCommand`, so
 * the reading methods need no error value of their own.
 */
class UnreadableTest extends Error {
  readonly operandIndex: number | undefined;

  constructor(reason: string, operand?: Operand) {
    super(reason);
    this.operandIndex = operand?.index;
  }
}

const statusOf = (holds: boolean): TestStatus => (holds ? 'success' : 'failure');

function negated(reading: Reading, sign: Operand): Reading {
  const opposite = { success: 'failure', failure: 'success', unknown: 'unknown' } as const;
  // The sign joins the data, the paths stay as they are, and an unknown status stays unknown.
  return { ...reading, status: opposite[reading.status], data: [sign, ...reading.data] };
}

class TestReader {
  readonly #form: TestCommandForm;
  readonly #dialect: ShellDialect;

  constructor(form: TestCommandForm, dialect: ShellDialect) {
    this.#form = form;
    this.#dialect = dialect;
  }

  /**
   * The number of operands picks the reading before their content does. `[ -f ]` has one operand,
   * so "-f" is plain text that is not empty, and the test succeeds.
   */
  read(operands: readonly Operand[]): Reading {
    const [first, second, third, fourth] = operands;
    if (!first) return { status: 'failure', data: [], paths: [] };
    if (!second) {
      const status = first.value === undefined ? 'unknown' : statusOf(first.value !== '');
      return { status, data: [first], paths: [] };
    }
    if (!third) return this.#unary(first, second);
    if (!fourth) return this.#binary(first, second, third);
    // The length is checked because the destructuring above drops a fifth operand without a sign
    // of it.
    if (operands.length === 4 && first.value === '!') return negated(this.#binary(second, third, fourth), first);
    throw new UnreadableTest('ambiguous test expression arity', first);
  }

  #unary(operator: Operand, operand: Operand): Reading {
    const { value } = operator;
    if (value === '!') return negated(this.read([operand]), operator);
    if (value === undefined) throw new UnreadableTest('unresolved test unary operator', operator);
    const data = [operator, operand];
    // The answer depends on the disk, which is not consulted here, so only the path is reported.
    if (FILE_OPERATORS.has(value)) return { status: 'unknown', data: [operator], paths: [operand] };
    if (value === '-n' || value === '-z') {
      // For an empty text, `-z` gives true === true and succeeds, while `-n` gives true === false
      // and fails.
      const isEmpty = operand.value === '';
      return {
        status: operand.value === undefined ? 'unknown' : statusOf(isEmpty === (value === '-z')),
        data,
        paths: [],
      };
    }
    if (value === '-t' || value === '-o') return { status: 'unknown', data, paths: [] };
    if (value === '-v' || value === '-R') {
      // a subscript would be evaluated, and that can run commands
      if (/^[A-Za-z_]\w*$/.test(operand.value ?? '')) return { status: 'unknown', data, paths: [] };
      throw new UnreadableTest('unsupported test variable name', operand);
    }
    throw new UnreadableTest('unsupported test unary operator', operator);
  }

  #binary(left: Operand, operator: Operand, right: Operand): Reading {
    const { value } = operator;
    const data = [left, operator, right];
    // Comes before the check for a leading `!`, so `! -a x` is refused too.
    if (value === '-a' || value === '-o') throw new UnreadableTest('ambiguous test logical operator', operator);
    if (value !== undefined) {
      if (FILE_COMPARISONS.has(value)) return { status: 'unknown', data: [operator], paths: [left, right] };
      if (STRING_COMPARISONS.has(value)) return { status: this.#compareTexts(left, value, right), data, paths: [] };
      if (INTEGER_COMPARISONS[value]) return { status: this.#compareNumbers(left, value, right), data, paths: [] };
      if (value === '=~' && this.#form === 'double-bracket') return { status: 'unknown', data, paths: [] };
    }
    // Reached only when the middle operand is no known binary operator. `! = b` therefore compares
    // the text "!" with "b" and fails, while `! -f x` negates a file test.
    if (left.value === '!') return negated(this.#unary(operator, right), left);
    const reason = value === undefined ? 'unresolved test binary operator' : 'unsupported test binary operator';
    throw new UnreadableTest(reason, operator);
  }

  #compareTexts(left: Operand, operator: string, right: Operand): TestStatus {
    // `<` and `>` stay unknown even for known texts, since the sort order depends on the locale.
    const isKnown = operator === '=' || operator === '!=' || (operator === '==' && this.#dialect === 'bash');
    if (!isKnown || left.value === undefined || right.value === undefined) return 'unknown';
    // For `a != b` both sides are false, and false === false makes it a success.
    return statusOf((left.value === right.value) === (operator !== '!='));
  }

  #compareNumbers(left: Operand, operator: string, right: Operand): TestStatus {
    if (left.value === undefined || right.value === undefined) return 'unknown';
    const [a, b] = [left, right].map((operand) => {
      const isNumber = /^[ \t]*[+-]?\d+[ \t]*$/.test(operand.value!);
      // A leading zero, as in `010`, is not taken as a decimal number, because shells may read it
      // as octal; a lone `0` is fine. In `test` and `[` such an operand leaves the status unknown.
      if (isNumber && !/^\s*[+-]?0\d/.test(operand.value!)) return BigInt(operand.value!.trim().replace('+', ''));
      // between double brackets, what is no number is an expression
      if (this.#form === 'double-bracket') throw new UnreadableTest('unproven arithmetic test operand', operand);
      return undefined;
    });
    return a === undefined || b === undefined ? 'unknown' : statusOf(INTEGER_COMPARISONS[operator]!(a, b));
  }
}

export function parseTestCommand(
  form: TestCommandForm,
  words: readonly ShellWord[],
  values: readonly (string | undefined)[],
  dialect: ShellDialect,
): TestExpression {
  try {
    // Indices are given before the name and the closing bracket are split off, so they keep
    // matching `words`.
    const all = values.map((value, index): Operand => ({ index, value }));
    const [name, ...operands] = all;
    // The double-bracket form must also arrive with `test` as its first word, and no closing word
    // is taken off for it.
    if (words.length !== values.length || name?.value !== (form === 'bracket' ? '[' : 'test')) {
      throw new UnreadableTest('invalid test command shape', { index: 0, value: undefined });
    }
    // An unquoted unknown value may expand to no word or to several, which would upset the reading
    // by operand count. So `[ $x ]` is refused, while `[ "$x" ]` is one operand for sure and
    // merely unknown.
    const open = operands.find(({ index, value }) => value === undefined && !isSingleFieldWord(words[index]!));
    if (open) throw new UnreadableTest('unresolved test argument count', open);
    // Taken off before the reading so that it does not count as an operand: `[ -z "" ]` leaves
    // two. For a lone `[` there is nothing to take, and the error carries no index.
    const closing = form === 'bracket' ? operands.pop() : undefined;
    if (form === 'bracket' && closing?.value !== ']') {
      throw new UnreadableTest('missing or unresolved closing ]', closing);
    }
    const { status, data, paths } = new TestReader(form, dialect).read(operands);
    // Between double brackets the right side of `==` is a pattern, so a status from comparing
    // plain texts would not hold. The reading still runs, for its indices and its refusals.
    return {
      ok: true,
      expression: {
        status: form === 'double-bracket' ? 'unknown' : status,
        dataIndices: new Set([...data, ...(closing ? [closing] : [])].map(({ index }) => index)),
        pathIndices: new Set(paths.map(({ index }) => index)),
      },
    };
  } catch (error) {
    if (!(error instanceof UnreadableTest)) throw error;
    const { message: reason, operandIndex } = error;
    // Compared with undefined because index 0 is a valid position; without an operand the key is
    // left out altogether.
    return { ok: false, error: { reason, ...(operandIndex !== undefined && { operandIndex }) } };
  }
}
