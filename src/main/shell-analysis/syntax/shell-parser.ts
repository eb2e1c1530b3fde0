// Turns the text of a command line into the tree of `command-model.ts`. A construct that the tree has no form for is
// marked in it, or refuses the whole text; it is never left out.
import { literalText, nodesOf, type ParserNode as Node } from '../../../../resources/shell-parser/syntax-tree.ts';
import { ShellConversionContext } from './conversion-context.ts';
import type {
  ShellAssignment,
  ShellCommandAnalysis,
  ShellCommandStatement,
  ShellDialect,
  ShellRedirect,
  ShellSequence,
  ShellStatement,
  ShellWord,
  SourceSpan,
} from './command-model.ts';
import { invokeShellParserRuntime, type ParserOptions, ShellRefusal } from './parser-runtime.ts';
import { literalWord, wordStaticValue } from './shell-words.ts';
import { WordReader } from './word-reader.ts';

/**
 * Tree fields are untyped, so this is a cast and not a check: a falsy field becomes undefined, and
 * whatever else is there is taken for a node.
 */
const node = (value: unknown): Node | undefined => (value ? (value as Node) : undefined);

/**
 * The operators with which a redirected block, loop or subshell still has a form in the tree. `<`,
 * `<>` and here-documents are absent, so `while read x; do y; done < f` ends as unsupported.
 */
const WRITING = new Set(['>', '>>', '>|', '>&', '&>', '&>>']);

/**
 * Walks statements recursively, while `WordReader` reads the words and comes back here for the
 * statements inside substitutions. There are two ways to give up: an `unsupported` node marks one
 * construct and keeps its neighbours, whereas a thrown `ShellRefusal` rejects the whole text.
 */
class StatementConverter {
  readonly #context: ShellConversionContext;
  readonly #words: WordReader;

  constructor(context: ShellConversionContext) {
    this.#context = context;
    // The callback closes the circle between the two classes: a word such as `$(a; b)` holds
    // statements, which must be converted by the same rules and with the same context.
    this.#words = new WordReader(context, (statements, source) => this.list(statements, source));
  }

  list(statements: unknown, source: SourceSpan): ShellSequence {
    return { kind: 'sequence', statements: nodesOf(statements).map((item) => this.#statement(item)), source };
  }

  /** A list in the middle of a construct has no node of its own: it spans its statements. */
  #innerList(statements: unknown, owner: Node): ShellSequence {
    const items = nodesOf(statements);
    const [first, last] = [items[0], items.at(-1)];
    const at = owner.Pos?.Offset ?? 0;
    // Without statements there is nothing to span, so an empty list gets a zero-length span at the
    // start of its owner.
    return this.list(items, first && last ? this.#context.span(first, last) : this.#context.bytes(at, at));
  }

  /**
   * Wraps from the inside out: redirects first, then negation, then background. `! a > f &` thus
   * becomes background(negate(a with its redirect)), and another order would change what is
   * negated.
   */
  #statement(statement: Node): ShellStatement {
    const source = this.#context.span(statement);
    let result: ShellStatement = statement.Coprocess
      ? { kind: 'unsupported', reason: 'Unsupported coprocess', source }
      : this.#withRedirects(statement, source);
    if (statement.Negated) result = { kind: 'negate', body: result, source };
    if (statement.Background) result = { kind: 'background', body: result, source };
    return result;
  }

  #withRedirects(statement: Node, source: SourceSpan): ShellStatement {
    const command = node(statement.Cmd);
    // A statement may consist of redirects alone, as in `> f`. It becomes a command without words,
    // so that the file it writes is still in the tree.
    const body = command ? this.#command(command) : this.#simple(source, [], []);
    const items = nodesOf(statement.Redirs);
    if (items.length === 0) return body;
    const redirects = items.map((redirect) => this.#redirect(redirect));
    // A simple command carries its redirects itself; a compound one is wrapped further down,
    // because its redirects apply to the body as a whole.
    if (body.kind === 'command') {
      const end = Math.max(body.source.end, ...redirects.map((redirect) => redirect.source.end));
      // Redirects may stand before or behind the words, so the span is widened to hold both. In
      // `>out echo hi` the command begins at 5 and the redirect at 0, which gives 0 to 12. Without
      // a command the start falls back to `end`, which leaves the choice to the redirects.
      const start = Math.min(command ? body.source.start : end, ...redirects.map((redirect) => redirect.source.start));
      return { ...body, redirects, source: this.#context.bytes(start, end) };
    }
    // A descriptor must be absent or a decimal number above zero: `2` and `01` pass, `0` and
    // `{fd}` do not. One redirect that fails makes the whole statement unsupported.
    const isPlainOutput = items.every(
      (item) => WRITING.has(String(item.Op)) && (!item.N || /^0*[1-9]\d*$/.test(literalText(item.N))),
    );
    if (isPlainOutput) return { kind: 'redirected', body, redirects, source };
    const reason = 'Unsupported compound input or dynamic descriptor redirection';
    // The converted body and redirects stay attached, so a consumer can still look at the commands
    // inside.
    return { kind: 'unsupported', reason, redirected: { body, redirects }, source };
  }

  #simple(source: SourceSpan, words: ShellWord[], assignments: ShellAssignment[]): ShellCommandStatement {
    // `A=1 cmd` sets A for that command, while `A=1` alone changes the current shell. The presence
    // of words decides between the two.
    const assignmentScope = words.length > 0 ? 'command' : 'current';
    return { kind: 'command', words, assignments, assignmentScope, redirects: [], source };
  }

  #command(command: Node): ShellStatement {
    const source = this.#context.span(command);
    const isPosix = this.#context.dialect !== 'bash';
    const unsupported = (what: string): ShellStatement => ({
      kind: 'unsupported',
      reason: `Unsupported ${what}`,
      source,
    });
    switch (command.Type) {
      case 'CallExpr':
        return this.#simple(
          source,
          nodesOf(command.Args).map((word) => this.#words.read(word)),
          nodesOf(command.Assigns).map((item) => this.#assignment(item)),
        );
      // Braces run in the current shell and so need no node beyond the sequence. Parentheses keep
      // a kind of their own, because changes made inside them do not reach the outside.
      case 'Block':
        return this.list(command.Stmts, source);
      case 'Subshell':
        return { kind: 'subshell', body: this.list(command.Stmts, source), source };
      case 'BinaryCmd':
        // `#binary` answers undefined for an operator without a form, for example `|&` in a
        // dialect other than bash.
        return this.#binary(command, source) ?? unsupported(`operator ${String(command.Op)}`);
      case 'ForClause': {
        const loop = node(command.Loop);
        // Excludes `select` as well as the arithmetic `for ((…))`, neither of which walks a plain
        // list of words.
        if (command.Select || loop?.Type !== 'WordIter') return unsupported('kind of for loop');
        // null means that `in` is missing and the loop runs over the positional parameters. `for x
        // in; do` gives an empty array instead and runs zero times, so the two must not be merged.
        const values = loop.InPos ? nodesOf(loop.Items).map((word) => this.#words.read(word)) : null;
        return {
          kind: 'for',
          name: literalText(loop.Name),
          values,
          body: this.#innerList(command.Do, command),
          source,
        };
      }
      case 'IfClause':
        return this.#if(command, source);
      case 'WhileClause':
        return {
          kind: 'while',
          until: Boolean(command.Until),
          condition: this.#innerList(command.Cond, command),
          body: this.#innerList(command.Do, command),
          source,
        };
      case 'FuncDecl':
        if (isPosix && command.RsrvWord) return unsupported('function keyword');
        return {
          kind: 'function',
          name: literalText(command.Name),
          body: this.#statement(node(command.Body)!),
          source,
        };
      case 'DeclClause':
        return this.#declaration(command, source) ?? unsupported(`declaration ${literalText(command.Variant)}`);
      case 'TestClause':
        if (isPosix) return unsupported('double-bracket test');
        // The test is flattened into the words of a `test` command: `[[ -f $x ]]` becomes `test`,
        // `-f`, `$x`. `testForm` keeps it distinguishable from a real `test`, whose arguments are
        // split and expanded differently.
        return {
          ...this.#simple(source, [literalWord('test', source), ...this.#testWords(node(command.X))], []),
          testForm: 'double-bracket',
        };
      case 'TimeClause':
        // Timing adds no node: the timed statement takes its place, and a bare `time` becomes a
        // command without words.
        return command.Stmt ? this.#statement(node(command.Stmt)!) : this.#simple(source, [], []);
      default:
        return unsupported(`${command.Type ?? 'construct'}`);
    }
  }

  #binary(command: Node, source: SourceSpan): ShellStatement | undefined {
    const isPipe = (operator: unknown) => operator === '|' || (operator === '|&' && this.#context.dialect === 'bash');
    if (command.Op === '&&' || command.Op === '||') {
      const [left, right] = [this.#statement(node(command.X)!), this.#statement(node(command.Y)!)];
      return { kind: command.Op === '&&' ? 'and' : 'or', left, right, source };
    }
    if (!isPipe(command.Op)) return undefined;
    const stages: ShellStatement[] = [];
    // Flattens nested pipes from left to right, so that `a | b | c` gives the stages a, b, c
    // however the parser nested them.
    const open = (pipe: Node): void => {
      for (const side of [node(pipe.X)!, node(pipe.Y)!]) {
        const inner = node(side.Cmd);
        // A side with its own negation, background mark or redirects stays one stage. Opening it
        // would lose these, since they belong to the inner pipeline as a whole.
        const isPlain = !side.Negated && !side.Background && !side.Coprocess && !side.Redirs;
        if (isPlain && inner?.Type === 'BinaryCmd' && isPipe(inner.Op)) open(inner);
        else stages.push(this.#statement(side));
      }
    };
    open(command);
    return { kind: 'pipeline', statements: stages, source };
  }

  #if(command: Node, source: SourceSpan): ShellStatement {
    const otherwise = node(command.Else);
    // A missing `else` becomes an empty sequence, so consumers find an alternate on each `if`.
    let alternate: ShellStatement = this.#innerList([], command);
    if (otherwise) {
      // An else branch that has a condition is an `elif` and becomes a nested `if`. For `if a;
      // then b; elif c; then d; fi` the alternate is the `if` on c, whose own alternate is empty.
      alternate = otherwise.Cond
        ? this.#if(otherwise, this.#context.span(otherwise))
        : this.#innerList(otherwise.Then, otherwise);
    }
    const condition = this.#innerList(command.Cond, command);
    return { kind: 'if', condition, consequent: this.#innerList(command.Then, command), alternate, source };
  }

  /** `export` and `readonly` alone, and only with plain names: what else a declaration does is not followed. */
  #declaration(command: Node, source: SourceSpan): ShellStatement | undefined {
    const keyword = literalText(command.Variant);
    const items = nodesOf(command.Args);
    if (keyword !== 'export' && keyword !== 'readonly') return undefined;
    // One argument that is not a plain name, with or without a value, makes the whole declaration
    // unsupported. `export A B=1` passes.
    if (!items.every((item) => item.Name && !(item.Naked && item.Value))) return undefined;
    const assignments = items.map((item): ShellAssignment => {
      // `export A` changes no value. The empty word is a filler, and `declarationOnly` is what
      // tells it from `export A=`.
      if (!item.Naked) return this.#assignment(item);
      const at = this.#context.span(item);
      return {
        name: literalText(item.Name),
        append: false,
        value: literalWord('', at),
        declarationOnly: true,
        source: at,
      };
    });
    const keywordWord = { ...literalWord(keyword, source) };
    // `#simple` would choose the scope `command` because the keyword is a word, but variables set
    // by `export` and `readonly` stay in the current shell.
    return { ...this.#simple(source, [keywordWord], assignments), assignmentScope: 'current' };
  }

  /**
   * Yields operands and operators in the order in which they are written. Parentheses are dropped,
   * so the words show what is tested and not how it is grouped.
   */
  #testWords(expression: Node | undefined): ShellWord[] {
    if (!expression) throw new ShellRefusal('Unsupported shell test expression');
    const operator = () => literalWord(String(expression.Op), this.#context.span(expression));
    switch (expression.Type) {
      case 'Word':
        // Bash does not split expansions inside double brackets, hence the mode that is also used
        // for assigned values.
        return [this.#words.read(expression, 'assignment')];
      case 'UnaryTest':
        return [operator(), ...this.#testWords(node(expression.X))];
      case 'BinaryTest':
        return [...this.#testWords(node(expression.X)), operator(), ...this.#testWords(node(expression.Y))];
      case 'ParenTest':
        return this.#testWords(node(expression.X));
      default:
        throw new ShellRefusal('Unsupported shell test expression');
    }
  }

  #assignment(item: Node): ShellAssignment {
    const source = this.#context.span(item);
    // Arrays and `+=` are extensions of bash. Another shell would read the same text differently,
    // so it is refused rather than marked.
    if (this.#context.dialect !== 'bash' && (item.Array || item.Append)) {
      throw new ShellRefusal('Unsupported non-POSIX assignment');
    }
    if (item.Index || item.Naked || !item.Name) throw new ShellRefusal('Unsupported indexed or attribute assignment');
    const members = item.Array ? nodesOf(node(item.Array)!.Elems) : undefined;
    // In `a=([2]=x)` the place of an element in the list is not its index, and `elements` has no
    // field for the index.
    if (members?.some((member) => member.Index || !member.Value)) {
      throw new ShellRefusal('Unsupported indexed array assignment');
    }
    // `A=` has no value node and gets an empty literal. Array elements are read in the default
    // mode because they are split like arguments, whereas a single value is not.
    return {
      name: literalText(item.Name),
      append: Boolean(item.Append),
      value: item.Value ? this.#words.read(node(item.Value)!, 'assignment') : literalWord('', source),
      ...(members && { elements: members.map((member) => this.#words.read(node(member.Value)!)) }),
      source,
    };
  }

  #redirect(item: Node): ShellRedirect {
    const operator = String(item.Op);
    const source = this.#context.span(item);
    const digits = literalText(item.N);
    // `2>f` gives 2. `<>` without a number means standard input, so 0 is filled in; for other
    // operators the field is left out.
    const number = /^\d+$/.test(digits) ? Number(digits) : operator === '<>' && !digits ? 0 : undefined;
    const base = {
      source,
      descriptor: false,
      ...(Number.isSafeInteger(number) && { fileDescriptor: number! }),
    };
    const word = node(item.Word)!;
    if (operator === '<<' || operator === '<<-') return { ...base, effect: 'read', ...this.#heredoc(item, word) };
    if (operator === '<<<') {
      if (this.#context.dialect !== 'bash') throw new ShellRefusal('Unsupported non-POSIX here-string');
      return { ...base, effect: 'read', data: this.#words.read(word) };
    }
    const target = this.#words.read(word);
    // `<>` opens a file for reading and writing and may create it, so it counts as a write
    // although it begins with `<`.
    const effect = operator.startsWith('<') && operator !== '<>' ? 'read' : 'write';
    if (operator === '>&' || operator === '<&') {
      // `>&` has two meanings, and the text of its target decides between them. A target that is
      // not static could be either, so the whole command line is refused.
      const value = wordStaticValue(target);
      if (value === undefined) throw new ShellRefusal('Unresolved descriptor redirect');
      // `2>&1`, `>&-` and `>&3-` copy, close or move a descriptor and touch no file, so they carry
      // no target. `>&out` does not match and goes on as a write to the file `out`.
      if (/^(?:\d+-?|-)$/.test(value)) return { ...base, effect, descriptor: true };
    }
    return { ...base, effect, target };
  }

  #heredoc(item: Node, delimiter: Node): Pick<ShellRedirect, 'data' | 'heredocQuoted' | 'literalDataBytes'> {
    // Quoting any part of the delimiter, as in `<<'EOF'` or `<<E\OF`, turns off expansion in the
    // body.
    const heredocQuoted = nodesOf(delimiter.Parts).some(
      (part) => part.Type !== 'Lit' || literalText(part).includes('\\'),
    );
    const body = node(item.Hdoc);
    // An empty here-document has no body node.
    if (!body) return { heredocQuoted, data: literalWord('', this.#context.span(item)) };
    // For a body that the context knows as literal, the data comes from the source text and not
    // from the tree. The length is the distance between the two offsets: 40 and 52 give 12.
    const literal = this.#context.literalHeredoc(body.Pos?.Offset);
    // With a quoted delimiter a `$x` in the body stays plain text; otherwise it is read as an
    // expansion.
    if (!literal) return { heredocQuoted, data: this.#words.read(body, heredocQuoted ? 'literal' : 'heredoc') };
    const source = this.#context.bytes(literal[0], literal[1]);
    return { heredocQuoted, data: literalWord(source.raw, source), literalDataBytes: literal[1] - literal[0] };
  }
}

/** Reads a command line. A text that is not modelled is answered with its reason; a broken parser throws. */
export function analyzeShellSource(
  source: string,
  dialect: ShellDialect = 'bash',
  options?: ParserOptions,
): ShellCommandAnalysis {
  try {
    const parsed = invokeShellParserRuntime(source, options);
    if ('error' in parsed) return { ok: false, reason: parsed.error };
    const context = new ShellConversionContext(source, dialect, parsed);
    const program = new StatementConverter(context).list(parsed.tree.Stmts, context.whole());
    return { ok: true, program, totalTokens: parsed.totalTokens };
  } catch (error) {
    if (error instanceof ShellRefusal) return { ok: false, reason: error.message };
    // Conversion recurses with the nesting of the input, and an exhausted call stack surfaces as a
    // RangeError. That is a property of the text, so it is answered with a reason instead of being
    // thrown.
    if (error instanceof RangeError) return { ok: false, reason: 'the command is nested too deeply' };
    throw error;
  }
}
