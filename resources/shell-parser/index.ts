// The parser of Bash that every judgement about a command line starts from. It gives the syntax tree as JSON, with
// byte offsets. A text that this parser reads otherwise than Bash does is refused here, so that nobody judges a
// command that will not be the one to run.
import { createRequire } from 'node:module';
import { hasBraceExpansion } from './brace-words.ts';
import { decodeEscapedString } from './escaped-strings.ts';
import { EXPANSION_LIMIT_REASON, MAX_EXPANSIONS, TOKEN_LIMIT_REASON } from './limits.ts';
import { misreadAdvice } from './misreadings.ts';
import { convertedFields, operators } from './syntax-tables.ts';
import { literalText, nodesOf, type ParserNode } from './syntax-tree.ts';

/** What the parser library hands out: objects of another language, read through their methods. */
interface ForeignNode {
  Pos?(): { Offset(): number };
  End?(): { Offset(): number };
  [field: string]: unknown;
}

interface SyntaxLibrary {
  syntax: {
    NodeType(node: unknown): string;
    NewParser(option: unknown): { Parse(text: string, name: string): unknown };
    Variant(language: unknown): unknown;
    LangBash: unknown;
  };
}

export interface ParserOptions {
  /** Words, expansions and constructs after which parsing gives up. */
  totalTokens?: number;
}

const COUNTED =
  /^(?:Word|Redirect|BinaryCmd|Subshell|Block|FuncDecl|ParamExp|ArithmExp|CmdSubst|ProcSubst|ExtGlob|\w+Clause)$/;

class Refusal extends Error {}

let library: SyntaxLibrary['syntax'] | undefined;
const load = () => (library ??= (createRequire(import.meta.url)('mvdan-sh') as SyntaxLibrary).syntax);

class Conversion {
  readonly #bytes: Buffer;
  readonly #budget: number;
  readonly #syntax = load();
  readonly braceWords: [number, number][] = [];
  readonly escapedStrings: Record<string, string> = {};
  readonly literalHeredocs: [number, number, number, number][] = [];
  totalTokens = 0;

  constructor(bytes: Buffer, budget: number) {
    this.#bytes = bytes;
    this.#budget = budget;
  }

  convert(value: unknown, field?: string): unknown {
    if (value === null || value === undefined || value === false) return undefined;
    if (Array.isArray(value)) return value.length > 0 ? value.map((item) => this.convert(item, field)) : undefined;
    if (typeof value !== 'object') return field === 'Op' ? operators[value as number] : value;
    return this.#node(value as ForeignNode, field);
  }

  #node(foreign: ForeignNode, field: string | undefined): unknown {
    if (typeof foreign.Offset === 'function') {
      const position = foreign as unknown as { Offset(): number; IsValid(): boolean };
      return position.IsValid() ? { Offset: position.Offset() } : undefined;
    }
    const node: ParserNode =
      typeof foreign.Pos === 'function'
        ? {
            Type: this.#syntax.NodeType(foreign),
            Pos: { Offset: foreign.Pos().Offset() },
            End: { Offset: foreign.End!().Offset() },
          }
        : {};
    if (COUNTED.test(node.Type ?? '') && ++this.totalTokens > this.#budget) throw new Refusal(TOKEN_LIMIT_REASON);
    const kind =
      node.Type ?? (foreign.With !== undefined ? 'Replace' : foreign.Word !== undefined ? 'Expansion' : 'Slice');
    for (const name of convertedFields[kind] ?? []) {
      const converted = this.convert(foreign[name], name);
      if (converted !== undefined) node[name] = converted;
    }
    if (node.Type === 'SglQuoted' && node.Dollar) this.#decode(node);
    if (node.Hdoc) this.#closeHeredoc(node);
    if (node.Type === 'Word' && field !== 'Hdoc' && hasBraceExpansion(nodesOf(node.Parts))) {
      this.braceWords.push([node.Pos!.Offset, node.End!.Offset]);
    }
    return node;
  }

  #decode(node: ParserNode): void {
    const decoded = decodeEscapedString(literalText(node));
    if (decoded !== undefined) this.escapedStrings[`[${node.Pos!.Offset},${node.End!.Offset}]`] = decoded;
  }

  /** The last piece of a body runs into the closing line: it ends with the line before. */
  #closeHeredoc(redirect: ParserNode): void {
    const body = redirect.Hdoc as ParserNode & { Parts: ParserNode[] };
    const last = body.Parts.at(-1);
    if (last?.Type !== 'Lit') throw new Refusal(misreadAdvice('here-document end'));
    const text = literalText(last);
    last.Value = text.slice(0, text.lastIndexOf('\n') + 1);
    last.End = body.End = { Offset: this.#bytes.lastIndexOf(10, last.End!.Offset - 1) + 1 };
    const delimiter = (redirect.Word as { Parts: ParserNode[] }).Parts;
    const quoted = delimiter.some((part) => part.Type !== 'Lit' || literalText(part).includes('\\'));
    if (redirect.Op !== '<<' || !quoted) return; // only these bodies are taken as they stand
    const [from, to] = [body.Pos!.Offset, body.End.Offset];
    this.literalHeredocs.push([from, to, this.#textIndex(from), this.#textIndex(to)]);
  }

  #textIndex(byte: number): number {
    return this.#bytes.toString('utf8', 0, byte).length;
  }
}

/** Each expansion costs far more than the two letters that it takes to write. */
function countExpansions(text: string): number {
  const outsideSingleQuotes = text.replace(/\\[^]|"(?:\\[^]|[^"\\])*"|'[^']*'/g, (piece) =>
    piece.startsWith("'") ? '' : piece.startsWith('\\') ? '' : piece,
  );
  return outsideSingleQuotes.match(/[$`]/g)?.length ?? 0;
}

function parseTree(text: string, conversion: Conversion): ParserNode {
  const syntax = load();
  const file = syntax.NewParser(syntax.Variant(syntax.LangBash)).Parse(text, '');
  const tree = conversion.convert(file) as ParserNode;
  tree.Stmts ??= [];
  return tree;
}

const failureText = (error: unknown): string => {
  if (error instanceof Refusal) return error.message;
  if (error instanceof RangeError) return 'the command is nested too deeply';
  const foreign = error as { Error?: () => string } | undefined; // errors of the library have a method for their text
  if (typeof foreign?.Error === 'function') return foreign.Error();
  return `the shell parser cannot read this: ${error instanceof Error ? error.message : String(error)}`;
};

/** The library keeps its state over calls: after a failure of its own it must still read the plainest line. */
function stillWorks(): boolean {
  try {
    return parseTree(':', new Conversion(Buffer.from(':'), 10)).Type === 'File';
  } catch {
    return false;
  }
}

export const runtime = {
  exited: false,

  parse(text: string, options: ParserOptions = {}): string {
    if (countExpansions(text) > MAX_EXPANSIONS) {
      return JSON.stringify({ error: EXPANSION_LIMIT_REASON, totalTokens: 0 });
    }
    const bytes = Buffer.from(text);
    const conversion = new Conversion(bytes, options.totalTokens ?? Infinity);
    const { braceWords, escapedStrings, literalHeredocs } = conversion;
    try {
      const tree = parseTree(text, conversion);
      const advice = misreadAdvice.ofTree(text, bytes, tree);
      if (advice) throw new Refusal(advice);
      literalHeredocs.sort((a, b) => a[0] - b[0]);
      const { totalTokens } = conversion;
      return JSON.stringify({ tree, braceWords, escapedStrings, literalHeredocs, totalTokens });
    } catch (error) {
      if (!(error instanceof Refusal) && typeof (error as { Error?: unknown })?.Error !== 'function') {
        this.exited = !stillWorks();
        if (this.exited) throw error;
      }
      return JSON.stringify({ error: failureText(error) || 'unreadable', totalTokens: conversion.totalTokens });
    }
  },
};
