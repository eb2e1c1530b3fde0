import type { ShellStatement } from './command-model.ts';

/** The statements that stand directly in a statement, in the order of the text. Those inside its words are not among them. */
export function nestedStatements(statement: ShellStatement): readonly ShellStatement[] {
  switch (statement.kind) {
    case 'command':
      return [];
    case 'sequence':
    case 'pipeline':
      return statement.statements;
    case 'and':
    case 'or':
      return [statement.left, statement.right];
    case 'if':
      return [statement.condition, statement.consequent, statement.alternate];
    case 'while':
      return [statement.condition, statement.body];
    case 'for':
    case 'function':
    case 'subshell':
    case 'background':
    case 'negate':
    case 'redirected':
      return [statement.body];
    case 'unsupported':
      return statement.redirected ? [statement.redirected.body] : [];
  }
}
