// Writes a command tree in one line, so that a table can say what a text is read as.
import type { ShellStatement, ShellWord, WordPart } from './command-model.ts';

function showPart(part: WordPart): string {
  switch (part.kind) {
    case 'literal':
      return part.value;
    case 'pattern':
    case 'unquoted-bracket':
      return `<${part.value}>`;
    case 'parameter':
      // The quote mark stands in front only: a quoted `$HOME` gives `<"$HOME>`, and `${a[1]}`
      // gives `<$a[1]>`.
      return `<${part.quoted ? '"' : ''}$${part.name}${part.index === undefined ? '' : `[${part.index}]`}>`;
    case 'parameter-choice':
      return `<$${part.name}${part.operator}${showWord(part.operand)}>`;
    case 'unicode-escaped':
      return `<u:${part.value}>`;
    case 'arithmetic-data':
      return `<math:${part.variables.join()}>`;
    case 'substitution':
      return `<${part.process ? 'file' : 'run'}:${showStatement(part.body)}>`;
    case 'unknown':
      return `<?${part.reason}>`;
  }
}

/**
 * A word whose parts print as nothing shows as `''`, so an empty argument stays visible between
 * its neighbours.
 */
export const showWord = (word: ShellWord): string => word.parts.map(showPart).join('') || "''";

export function showStatement(statement: ShellStatement): string {
  const show = showStatement;
  switch (statement.kind) {
    case 'command': {
      // `elements` wins over `value`, so an array prints its members in parentheses; a value
      // without text prints as `''`.
      const assignments = statement.assignments.map(
        ({ name, append, value, elements }) =>
          `${name}${append ? '+' : ''}=${elements ? `(${elements.map(showWord).join(' ')})` : showWord(value)}`,
      );
      // A descriptor copy prints `dup` whatever its effect, so `2>&1` becomes `2dup`. Data is
      // shown when there is no target.
      const redirects = statement.redirects.map(
        (redirect) =>
          `${redirect.fileDescriptor ?? ''}${redirect.descriptor ? 'dup' : redirect.effect}` +
          (redirect.target ? `:${showWord(redirect.target)}` : redirect.data ? `=${showWord(redirect.data)}` : ''),
      );
      // Grouped by sort, not in the order of the text: `export A=1 B` reads `[A=1 B='' export]`.
      return `[${[...assignments, ...statement.words.map(showWord), ...redirects].join(' ')}]`;
    }
    case 'sequence':
      return statement.statements.map(show).join('; ');
    case 'pipeline':
      return statement.statements.map(show).join(' | ');
    case 'and':
    case 'or':
      return `${show(statement.left)} ${statement.kind} ${show(statement.right)}`;
    case 'for':
      // Null values print `args`; an empty list is not null and leaves nothing between `in` and
      // the brace.
      return `for ${statement.name} in ${statement.values?.map(showWord).join(' ') ?? 'args'} {${show(statement.body)}}`;
    case 'while':
      return `${statement.until ? 'until' : 'while'} ${show(statement.condition)} {${show(statement.body)}}`;
    case 'if':
      return `if ${show(statement.condition)} {${show(statement.consequent)}} else {${show(statement.alternate)}}`;
    case 'function':
      return `${statement.name}() {${show(statement.body)}}`;
    case 'subshell':
    case 'background':
    case 'negate':
      return `${statement.kind}(${show(statement.body)})`;
    // The redirects are left out, so `{ a; } > out` gives just `redirected([a])`.
    case 'redirected':
      return `redirected(${show(statement.body)})`;
    // Shows the reason alone, even where the statement keeps a redirected body.
    case 'unsupported':
      return `unsupported(${statement.reason})`;
  }
}
