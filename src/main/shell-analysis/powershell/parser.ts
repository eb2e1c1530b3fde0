// Reads the part of PowerShell that can be judged: words, quotes, pipes, lists of commands, blocks. The rest leaves a
// mark or ends the reading, and what was read until then is still shown to the judgement.
import type { PowerShellAnalysisContext } from './analysis-context.ts';
import { buildPipelineRecord, countGrammarRecords } from './pipeline-record.ts';
import type { ParserStage, PowerShellGroup, PowerShellPipeline, PowerShellToken, PowerShellWord } from './tokens.ts';

export type PowerShellSyntax =
  | { readonly pipelines: readonly PowerShellPipeline[] }
  | {
      readonly pipelines: null;
      /**
       * Why the reading ended or was not accepted, such as "unterminated string".
       */
      readonly reason: string;
      readonly readable?: readonly ParserStage[];
      /**
       * Present when the text was read to its end but holds a redirection or a typographic quote;
       * missing after a syntax error.
       */
      readonly permissionPipelines?: readonly PowerShellPipeline[];
    };

class PowerShellSyntaxError extends Error {}

/**
 * Counts every open round bracket inside one "$( )", the outermost included, and not just further
 * subexpressions.
 */
const MAX_SUBEXPRESSIONS = 16;
const MAX_GROUPS = 64;
const TYPOGRAPHIC_QUOTE = /[\u2018-\u201e]/;
const CLOSING: Readonly<Record<string, string>> = { '{': '}', '(': ')', '@(': ')', '@{': '}' };

/** The inner text of each "$( )" of a text in double quotes. */
export function extractSubexpressions(text: string): string[] {
  const found: string[] = [];
  for (let at = 0; at < text.length; at++) {
    if (text[at] === '`') at++;
    else if (text.startsWith('$(', at)) {
      const end = endOfSubexpression(text, at + 2);
      found.push(text.slice(at + 2, end));
      // Left on the closing bracket; the step of the loop goes past it. A subexpression inside
      // this one is not listed separately, but is found when the inner text is parsed.
      at = end;
    }
  }
  return found;
}

/** The place of the bracket that closes what begins at `from`. */
function endOfSubexpression(text: string, from: number): number {
  // Starts at 1 because the caller has already passed the opening bracket. Brackets inside quotes
  // are not counted, so in `$("a)")` the second ")" is the end.
  let depth = 1;
  let quote = '';
  for (let at = from; at < text.length; at++) {
    const character = text[at]!;
    if (character === '`') at++;
    else if (quote) {
      if (character === quote) quote = '';
    } else if (character === "'" || character === '"') quote = character;
    else if (character === '(' && ++depth > MAX_SUBEXPRESSIONS) throw new PowerShellSyntaxError('nesting too deep');
    else if (character === ')' && --depth === 0) return at;
  }
  throw new PowerShellSyntaxError('unterminated subexpression');
}

/**
 * Reads the text once from left to right with one place, `#at`, that all methods move. Groups are
 * read by recursion in the same parser; the code of a "$( )" gets a parser of its own that shares
 * the context, so facts and counts add up over all of them.
 */
class Parser {
  readonly #text: string;
  readonly #context: PowerShellAnalysisContext;
  readonly #depth: number;
  #at = 0;
  /** All stages that were read whole, and the one that is being read. */
  readonly readable: ParserStage[] = [];
  /**
   * The same array that #pipelines is filling, not a copy, so that after an error the tokens read
   * so far are still at hand.
   */
  partial: PowerShellToken[] = [];

  constructor(text: string, context: PowerShellAnalysisContext, depth = 0) {
    this.#text = text;
    this.#context = context;
    this.#depth = depth;
    if (depth > MAX_GROUPS) context.exceed();
  }

  parse(): PowerShellPipeline[] {
    const pipelines = this.#pipelines('', 0);
    if (this.#at < this.#text.length) throw new PowerShellSyntaxError(`unexpected ${this.#text[this.#at]}`);
    return pipelines;
  }

  #mark(fact: string): void {
    this.#context.facts.set(fact, true);
  }

  #pipelines(close: string, depth: number, container?: true): PowerShellPipeline[] {
    // The depth of the enclosing parser is added, so groups and subexpressions inside one another
    // use up the same limit.
    if (depth + this.#depth > MAX_GROUPS) this.#context.exceed();
    const pipelines: PowerShellPipeline[] = [];
    let stages: ParserStage[] = [];
    let tokens: PowerShellToken[] = [];
    const endStage = () => {
      if (tokens.length === 0) return;
      const stage = { tokens };
      stages.push(stage);
      this.readable.push(stage);
      // The stage just stored keeps the old array, so a new one is needed; emptying the old one
      // would empty the stage.
      tokens = [];
      this.partial = tokens;
    };
    const endPipeline = () => {
      endStage();
      if (stages.length > 0) pipelines.push(buildPipelineRecord(stages, container));
      stages = [];
    };
    this.partial = tokens;
    while (this.#at < this.#text.length) {
      const rest = this.#text.slice(this.#at, this.#at + 2);
      const character = rest[0]!;
      // The bracket is not stepped over here; #group does that. At the top level `close` is empty
      // and no character equals it.
      if (character === close) {
        endPipeline();
        return pipelines;
      }
      if (/[ \t]/.test(character)) this.#at++;
      else if (rest === '`\n' || rest === '`\r') this.#at += this.#text.startsWith('`\r\n', this.#at) ? 3 : 2;
      else if (/[;\n\r]/.test(character) || rest === '&&' || rest === '||') {
        // "&&" and "||" separate pipelines just as ";" does. Both sides are kept, and that the
        // second depends on the first is not recorded.
        this.#at += rest === '&&' || rest === '||' ? 2 : 1;
        endPipeline();
      } else if (character === '|') {
        this.#at++;
        if (tokens.length === 0) throw new PowerShellSyntaxError('empty pipeline element');
        endStage();
        // A pipeline may go on in the next line after "|", so line ends are skipped here before
        // they could end it.
        while (/\s/.test(this.#text[this.#at] ?? '')) this.#at++;
      } else if (character === '&' && tokens.length > 0) {
        this.#at++;
        this.#mark('unproven-background');
        endPipeline();
      } else if (character === '#' || rest === '<#') this.#comment(rest === '<#');
      else {
        const token = this.#token(depth);
        this.#context.count('staticTokens');
        this.#context.count('grammarRecords', countGrammarRecords(token, this.#context));
        tokens.push(token);
      }
    }
    if (close) throw new PowerShellSyntaxError(`missing ${close}`);
    endPipeline();
    return pipelines;
  }

  #comment(isBlock: boolean): void {
    this.#mark('unproven-comment');
    // The two searches differ: indexOf gives a place in the whole text, search an offset from
    // `#at`. The line end is left in place so that it still ends the pipeline.
    const end = isBlock ? this.#text.indexOf('#>', this.#at) : this.#text.slice(this.#at).search(/[\r\n]/);
    if (isBlock && end < 0) throw new PowerShellSyntaxError('unterminated comment');
    if (isBlock) this.#at = end + 2;
    else this.#at = end < 0 ? this.#text.length : this.#at + end;
  }

  #token(depth: number): PowerShellToken {
    const [open] = /^@?[({]/.exec(this.#text.slice(this.#at, this.#at + 2)) ?? [];
    if (open) return this.#group(open, depth);
    // Must come before the word, or the "2" of "2>&1" would be read as an argument. Five
    // characters hold the longest form, such as "*>>&1". A file name behind the sign becomes a
    // token of its own.
    const [redirect] = /^(?:[\d*]?>>?(?:&\d)?|<)/.exec(this.#text.slice(this.#at, this.#at + 5)) ?? [];
    if (redirect) {
      this.#mark('unproven-redirection');
      this.#at += redirect.length;
      return this.#plainWord(redirect, 'redirection');
    }
    // A comma is a token of its own even without spaces around it; groupArgument relies on that
    // when it reads a list.
    if (/[,&]/.test(this.#text[this.#at]!)) return this.#plainWord(this.#text[this.#at++]!);
    return this.#word(depth);
  }

  #plainWord(raw: string, reason?: string): PowerShellWord {
    return { kind: 'word', raw, text: raw, quoted: false, nested: [], adjacent: false, ...(reason && { reason }) };
  }

  #group(open: string, depth: number): PowerShellGroup {
    const start = this.#at;
    this.#at += open.length;
    const outer = this.partial;
    const body = this.#pipelines(CLOSING[open]!, depth + 1, open === '@{' ? true : undefined);
    // Reading the body has pointed `partial` at the tokens inside; the outer stage goes on from
    // here.
    this.partial = outer;
    this.#at++;
    // "@{" is reported as "{", and only `raw` still shows the difference.
    const kind = open === '@{' ? '{' : (open as PowerShellGroup['open']);
    return { kind: 'group', open: kind, body, raw: this.#text.slice(start, this.#at) };
  }

  #word(depth: number): PowerShellWord {
    const start = this.#at;
    const nested: (readonly PowerShellPipeline[])[] = [];
    let text = '';
    let pieces = 0;
    let isQuoted = false;
    let reason: string | undefined;
    const run = (code: string) => {
      // The inner stages are added to `readable` as well as to `nested`, so the code in "$(rm x)"
      // is still shown when the outer text fails later.
      const inner = new Parser(code, this.#context, this.#depth + depth + 1);
      nested.push(inner.parse());
      this.readable.push(...inner.readable);
    };
    for (;;) {
      const character = this.#text[this.#at];
      if (character === undefined || /[\s;|&(){},<>]/.test(character)) break;
      if (this.#text.startsWith('$(', this.#at)) {
        const end = endOfSubexpression(this.#text, this.#at + 2);
        run(this.#text.slice(this.#at + 2, end));
        text += this.#text.slice(this.#at, end + 1);
        this.#at = end + 1;
        pieces++;
      } else if (this.#text.startsWith('${', this.#at)) {
        // Taken whole up to the brace, since such a name may hold spaces and signs that would
        // otherwise end the word.
        const end = this.#text.indexOf('}', this.#at);
        if (end < 0) throw new PowerShellSyntaxError('unterminated variable name');
        text += this.#text.slice(this.#at, end + 1);
        this.#at = end + 1;
        pieces++;
      } else if (/^@['"]\r?\n/.test(this.#text.slice(this.#at, this.#at + 4))) {
        text += this.#hereString(run);
        reason = 'here-string';
        pieces++;
      } else if (character === "'" || character === '"') {
        text += this.#quoted(character, run);
        isQuoted = true;
        pieces++;
      } else {
        if (TYPOGRAPHIC_QUOTE.test(character)) this.#mark('unproven-quote-delimiter');
        const from = this.#at;
        while (/[^\s;|&(){},<>'"$`]/.test(this.#text[this.#at] ?? '')) this.#at++;
        // "$" and a backtick stop the run above at once, so without this step the loop would never
        // move on. A backtick takes the character behind it along, and loses itself in `text` but
        // not in `raw`.
        if (this.#at === from) this.#at += character === '`' ? 2 : 1;
        const plain = this.#text.slice(from, this.#at).replace(/^`/, '');
        // a variable belongs to the plain text around it
        if (text === '' || isQuoted) pieces++;
        text += plain;
      }
    }
    // Nothing was read, so the word began with a character that ends words, such as a ")" that
    // closes nothing.
    if (this.#at === start) throw new PowerShellSyntaxError(`unexpected ${this.#text[start]}`);
    const raw = this.#text.slice(start, this.#at);
    // "--%" hands the rest of the line over as it stands
    if (/^[-\u2013-\u2015]{2}%$/.test(raw)) reason = 'stop-parsing token';
    // Also set when a bracket touches the word: ".Name" in "(x).Name" belongs to the group before
    // it. powerShellLiteralValue gives no value for such a word.
    const isGlued = pieces > 1 || /[({]/.test(this.#text[this.#at] ?? '') || /[)}]/.test(this.#text[start - 1] ?? '');
    return {
      kind: 'word',
      raw,
      text,
      quoted: isQuoted && pieces === 1,
      nested,
      adjacent: isGlued,
      ...(reason && { reason }),
    };
  }

  /** A doubled quote stands for one. */
  #quoted(quote: string, run: (code: string) => void): string {
    const start = ++this.#at;
    for (; this.#at < this.#text.length; this.#at++) {
      const character = this.#text[this.#at]!;
      if (quote === '"' && character === '`') this.#at++;
      else if (quote === '"' && this.#text.startsWith('$(', this.#at)) {
        const end = endOfSubexpression(this.#text, this.#at + 2);
        run(this.#text.slice(this.#at + 2, end));
        this.#at = end;
      } else if (character === quote) {
        // One quote ends the string; of two in a row both are passed and become one in the result:
        // 'it''s' gives "it's".
        if (this.#text[this.#at + 1] !== quote) {
          const inner = this.#text.slice(start, this.#at++);
          return inner.replaceAll(quote + quote, quote);
        }
        this.#at++;
      }
    }
    throw new PowerShellSyntaxError('unterminated string');
  }

  #hereString(run: (code: string) => void): string {
    const quote = this.#text[this.#at + 1]!;
    const start = this.#text.indexOf('\n', this.#at) + 1;
    // Begins at the line end before the body, so that an empty here-string, closed on the very
    // next line, is found. `end` is then one less than `start`, which the Math.max below makes up
    // for.
    const end = this.#text.indexOf(`\n${quote}@`, start - 1);
    if (end < 0) throw new PowerShellSyntaxError('unterminated here-string');
    const inner = this.#text.slice(start, Math.max(start, end));
    if (quote === '"') extractSubexpressions(inner).forEach(run);
    this.#at = end + 3;
    return inner;
  }
}

export function parsePowerShellText(text: string, context: PowerShellAnalysisContext): PowerShellSyntax {
  context.count('lexes');
  const parser = new Parser(text, context);
  try {
    const pipelines = parser.parse();
    const { readable } = parser;
    for (const [fact, what] of [
      ['unproven-quote-delimiter', 'quote delimiter'],
      ['unproven-redirection', 'redirection'],
    ] as const) {
      // The text was read to its end, but one of these marks was set on the way. The quote
      // delimiter is checked first and gives the reason when both are set.
      if (!context.facts.has(fact)) continue;
      return { pipelines: null, reason: `unsupported ${what}`, readable, permissionPipelines: pipelines };
    }
    return { pipelines };
  } catch (error) {
    // Only the parser's own errors become a result; anything else that is thrown goes on to the
    // caller.
    if (!(error instanceof PowerShellSyntaxError)) throw error;
    // The stage that was being read when the error came is not in `readable` yet, so its tokens
    // are added as a last stage.
    const partial = parser.partial.length > 0 ? [{ tokens: [...parser.partial] }] : [];
    return { pipelines: null, reason: error.message, readable: [...parser.readable, ...partial] };
  }
}
