// Where the shell computes with a variable, the text of that variable is an expression: it can name an array with a
// subscript, and a subscript can run commands.
import type { ShellCommandStatement, ShellWord } from '../syntax/command-model.ts';
import { wordDisplayText, wordStaticValue } from '../syntax/shell-words.ts';

const COMPARISONS = new Set(['-eq', '-ne', '-lt', '-le', '-gt', '-ge']);
/** Digits, or a result of the shell's own arithmetic. */
const isNumberWord = (word: ShellWord) =>
  /^[+-]?\d+$/.test(wordStaticValue(word) ?? '') ||
  word.parts.every((part) => part.kind === 'arithmetic-data' && part.variables.length === 0);

export function wordArithmeticEvaluation(word: ShellWord): string | null {
  for (const part of word.parts) {
    if (part.kind === 'arithmetic-data' && part.variables.length > 0) {
      return `arithmetic evaluation of $${part.variables[0]}`;
    }
    if (part.kind === 'unknown' && /arithmetic|array index|parameter expansion/.test(part.reason)) return part.reason;
    const inner = part.kind === 'parameter-choice' ? wordArithmeticEvaluation(part.operand) : null;
    if (inner) return inner;
  }
  return null;
}

export function commandArithmeticEvaluation(command: ShellCommandStatement): string | null {
  const words = [
    ...command.words,
    ...command.assignments.flatMap(({ value, elements = [] }) => [value, ...elements]),
    ...command.redirects.flatMap(({ target, data }) => [target, data].filter((word) => word !== undefined)),
  ];
  for (const word of words) {
    const reason = wordArithmeticEvaluation(word);
    if (reason) return reason;
  }
  return comparisonArithmetic(command);
}

/** The comparisons of numbers between double brackets. */
export function comparisonArithmetic(command: ShellCommandStatement): string | null {
  if (command.testForm !== 'double-bracket') return null;
  for (const [index, word] of command.words.entries()) {
    const operator = wordStaticValue(word) ?? '';
    if (index === 0 || !COMPARISONS.has(operator)) continue;
    const open = [command.words[index - 1], command.words[index + 1]].find(
      (operand) => operand && !isNumberWord(operand),
    );
    if (open) return `[[ ${operator} ]] evaluates ${wordDisplayText(open)} arithmetically`;
  }
  return null;
}
