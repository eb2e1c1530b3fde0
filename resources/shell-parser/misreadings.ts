// The parser takes some odd texts otherwise than Bash does: a comment that ends in a backslash, a word that runs on
// behind a quote. In all of them the tree leaves a gap or a piece too much, and that is what is looked for here. The
// answer tells what to write instead.
import { nodesOf, type ParserNode } from './syntax-tree.ts';

const advice = {
  'carriage return': 'the line holds a carriage return: end lines with a line feed alone',
  'continued expansion': 'a "$" stands before a line break: keep each variable on one line',
  'gap in a word': 'a word is broken over lines or has a "#" behind a quote: write it in one piece',
  'continued word': 'a word is continued with a backslash at the end of a line: write it on one line',
  'gap in a command': 'a comment or a line break stands inside a command: put comments on lines of their own',
  'here-document end': 'the end of a here-document is not clear: write its closing word alone on the last line',
} as const;

type Misreading = keyof typeof advice;

export function misreadAdvice(reason: Misreading): string {
  return `cannot be analyzed as the shell would read it: ${advice[reason]}`;
}

misreadAdvice.ofTree = (text: string, bytes: Buffer, tree: ParserNode): string | undefined => {
  if (text.includes('\r')) return misreadAdvice('carriage return');
  if (text.includes('$\\\n')) return misreadAdvice('continued expansion');
  const reason = new MisreadingSearch(bytes).find(tree);
  return reason && misreadAdvice(reason);
};

const startOf = (node: ParserNode): number => node.Pos?.Offset ?? 0;
const endOf = (node: ParserNode): number => node.End?.Offset ?? startOf(node);

class MisreadingSearch {
  readonly #bytes: Buffer;
  #reason: Misreading | undefined;

  constructor(bytes: Buffer) {
    this.#bytes = bytes;
  }

  find(tree: ParserNode): Misreading | undefined {
    this.#visit(tree, false);
    return this.#reason;
  }

  #cut(from: number, to: number): string {
    return this.#bytes.toString('latin1', Math.max(0, from), to);
  }

  /** `inner`: inside `${...}`, `$((...))` or a subscript, where words end at other signs. */
  #visit(value: unknown, inner: boolean): void {
    if (this.#reason || value === null || typeof value !== 'object') return;
    if (Array.isArray(value)) {
      for (const item of value) this.#visit(item, inner);
      return;
    }
    const node = value as ParserNode;
    if (node.Type === 'Word' && node.Parts) this.#checkWord(node, inner);
    if (node.Type === 'Stmt') this.#checkStatement(node);
    if (node.Hdoc) this.#checkHeredoc(node);
    const within =
      /^(?:ParamExp|ArithmExp)$/.test(node.Type ?? '') || (inner && !/^(?:Cmd|Proc)Subst$/.test(node.Type ?? ''));
    for (const key in node) {
      const child = node[key];
      // the text of a body has line breaks of its own
      const read = key === 'Hdoc' ? nodesOf((child as ParserNode).Parts).filter((part) => part.Type !== 'Lit') : child;
      this.#visit(read, within || key === 'Index');
    }
  }

  #checkWord(word: ParserNode, inner: boolean): void {
    let at = startOf(word);
    const parts = nodesOf(word.Parts);
    for (const part of parts) {
      if (startOf(part) !== at) this.#reason = 'gap in a word';
      at = endOf(part);
    }
    const end = endOf(word);
    if (at !== end || (!inner && !/^[ \t\n;&|()<>`]?$/.test(this.#cut(end, end + 1)))) this.#reason = 'gap in a word';
    const isContinued = parts.some(
      (part) => part.Type === 'Lit' && this.#cut(startOf(part), endOf(part)).includes('\\\n'),
    );
    const endsEscaped = /(?:^|[^\\])(?:\\\\)*\\$/.test(this.#cut(Math.max(startOf(word), end - 64), end));
    if (isContinued || endsEscaped) this.#reason = 'continued word';
  }

  #checkStatement(statement: ParserNode): void {
    const command = statement.Cmd as ParserNode | undefined;
    const hasWords = /^(?:CallExpr|DeclClause)$/.test(command?.Type ?? '');
    const pieces = [
      ...(command ? (hasWords ? [...nodesOf(command.Assigns), ...nodesOf(command.Args)] : [command]) : []),
      ...nodesOf(statement.Redirs).map((redirect) => ({
        Pos: redirect.Pos!,
        End: (redirect.Word as ParserNode | undefined)?.End ?? redirect.End!,
      })),
    ].sort((a, b) => startOf(a) - startOf(b));
    for (const [index, piece] of pieces.entries()) {
      const previous = pieces[index - 1];
      if (previous && !/^(?:[ \t]|\\\n)*$/.test(this.#cut(endOf(previous), startOf(piece)))) {
        this.#reason = 'gap in a command';
      }
    }
  }

  /** In a body whose end is not quoted, a line that a backslash continues may become the closing line. */
  #checkHeredoc(redirect: ParserNode): void {
    const body = redirect.Hdoc as ParserNode;
    const delimiter = redirect.Word as ParserNode;
    let start = startOf(body);
    while (this.#cut(start - 2, start) === '\\\n') start -= 2;
    const end = this.#cut(startOf(delimiter), endOf(delimiter));
    const text = this.#cut(start, endOf(body));
    if (!text.includes('\\\n') || /['"\\]/.test(end)) return;
    const lines = text.replaceAll('\\\n', '').split('\n');
    if (lines.some((line) => line.replace(/^\t+/, '') === end)) this.#reason = 'here-document end';
  }
}
