/**
 * Splits SQL text into tokens and works out which of them name tables. tokenizeSql drops white
 * space and comments and strips the quotes; sqlRelationTokens answers indices into that same
 * array. RelationSearch pairs the parentheses first, because its later jumps depend on the pairs,
 * and then goes from keywords such as FROM into the table lists behind them. Text that cannot be
 * paired up gives null instead of a partial result.
 */
export interface SqlToken {
  kind: 'string' | 'identifier' | 'word' | 'symbol';
  value: string;
}

const CLOSING: Readonly<Record<string, string>> = { "'": "'", '"': '"', '`': '`', '[': ']' };
/**
 * Sticky, so a match must begin exactly at lastIndex. A digit cannot begin a word: "12" becomes
 * two symbols.
 */
const WORD = /[A-Za-z_\u0080-\uffff][\w$\u0080-\uffff]*/y;

/** Nothing when a quote or a comment is not closed. */
export function tokenizeSql(text: string): SqlToken[] | null {
  const tokens: SqlToken[] = [];
  for (let i = 0; i < text.length;) {
    const character = text[i]!;
    if (/\s/.test(character)) i++;
    else if (text.startsWith('--', i)) {
      const end = text.indexOf('\n', i);
      i = end < 0 ? text.length : end;
    } else if (text.startsWith('/*', i)) {
      const end = text.indexOf('*/', i + 2);
      if (end < 0) return null;
      i = end + 2;
    } else if (CLOSING[character]) {
      const quoted = readQuoted(text, i, CLOSING[character]);
      if (!quoted) return null;
      tokens.push({ kind: character === "'" ? 'string' : 'identifier', value: quoted.value });
      i = quoted.next;
    } else {
      WORD.lastIndex = i;
      const word = WORD.exec(text)?.[0];
      tokens.push(word ? { kind: 'word', value: word } : { kind: 'symbol', value: character });
      i += (word ?? character).length;
    }
  }
  return tokens;
}

/**
 * A doubled quote stands for one: 'it''s' gives it's. Brackets know no doubling, so the first "]"
 * ends the name. `next` is the index behind the closing character.
 */
function readQuoted(text: string, start: number, closing: string): { value: string; next: number } | undefined {
  let value = '';
  for (let i = start + 1; i < text.length; i++) {
    if (text[i] !== closing) value += text[i];
    else if (closing !== ']' && text[i + 1] === closing) {
      value += closing;
      i++;
    } else return { value, next: i + 1 };
  }
  return undefined;
}

/**
 * Behind these words a comma no longer parts tables, as in ORDER BY a, b.
 */
const LIST_ENDS = new Set('WHERE GROUP HAVING ORDER LIMIT UNION EXCEPT INTERSECT RETURNING SET'.split(' '));

/** Finds the tokens that name tables, so that a table is not taken for a function of the same name. */
class RelationSearch {
  readonly #tokens: readonly SqlToken[];
  readonly #closing = new Map<number, number>();
  /**
   * Starts of lists already walked, so that a list reached by a second path is not walked again.
   */
  readonly #scanned = new Set<number>();
  readonly found = new Set<number>();

  constructor(tokens: readonly SqlToken[]) {
    this.#tokens = tokens;
  }

  search(): Set<number> | null {
    const open: number[] = [];
    for (const [i, token] of this.#tokens.entries()) {
      if (token.kind !== 'symbol') continue;
      if (token.value === '(') open.push(i);
      if (token.value !== ')') continue;
      const start = open.pop();
      if (start === undefined) return null;
      this.#closing.set(start, i);
    }
    if (open.length > 0) return null;
    for (let i = 0; i < this.#tokens.length; i++) this.#keyword(i);
    return this.found;
  }

  #is(index: number, ...keywords: string[]): boolean {
    const token = this.#tokens[index];
    return token?.kind === 'word' && keywords.includes(token.value.toUpperCase());
  }

  #symbol(index: number, value: string): boolean {
    const token = this.#tokens[index];
    return token?.kind === 'symbol' && token.value === value;
  }

  #keyword(i: number): void {
    // "a IS DISTINCT FROM b" and "a IS NOT DISTINCT FROM b" compare values, so no table follows
    // this FROM.
    const isComparison = this.#is(i - 1, 'DISTINCT') && (this.#is(i - 2, 'IS') || this.#is(i - 3, 'IS'));
    if (this.#is(i, 'FROM') && !isComparison) this.#list(i + 1);
    else if (this.#is(i, 'IN') && !this.#symbol(i + 1, '(')) this.#relation(i + 1);
    else if (this.#is(i, 'UPDATE')) this.#relation(this.#is(i + 1, 'OR') ? i + 3 : i + 1);
    else if (this.#is(i, 'INTO')) {
      // Covers INSERT INTO, REPLACE INTO and INSERT OR IGNORE INTO. In VACUUM INTO a file follows,
      // not a table.
      const isInsert = this.#is(i - 1, 'INSERT', 'REPLACE') || (this.#is(i - 2, 'OR') && this.#is(i - 3, 'INSERT'));
      if (isInsert) this.#relation(i + 1);
    }
  }

  /** Answers the index behind the relation. */
  #relation(start: number): number {
    if (this.#symbol(start, '(')) {
      // A subquery is left out here, since search() comes to its own FROM later; otherwise the
      // parentheses hold a list of tables.
      if (!this.#is(start + 1, 'SELECT', 'WITH', 'VALUES')) this.#list(start + 1);
      return this.#closing.get(start)! + 1;
    }
    let at = start;
    if (!this.#tokens[at] || this.#tokens[at]!.kind === 'symbol') return start + 1;
    // Steps over schema names: for main.t only the token "t" is marked.
    while (this.#symbol(at + 1, '.') && this.#tokens[at + 2] && this.#tokens[at + 2]!.kind !== 'symbol') at += 2;
    this.found.add(at);
    // Arguments or a column list behind the name are jumped over, so their commas do not look like
    // list commas.
    return this.#symbol(at + 1, '(') ? this.#closing.get(at + 1)! + 1 : at + 1;
  }

  #list(start: number): void {
    if (this.#scanned.has(start)) return;
    this.#scanned.add(start);
    let at = this.#relation(start);
    while (at < this.#tokens.length) {
      if (this.#symbol(at, ')') || this.#symbol(at, ';') || this.#is(at, ...LIST_ENDS)) return;
      if (this.#is(at, 'WINDOW') && this.#is(at + 2, 'AS') && this.#symbol(at + 3, '(')) return;
      // In "a JOIN b USING (x, y), c" the parentheses are skipped whole, so a, b and c are found
      // but not y.
      if (this.#symbol(at, ',') || this.#is(at, 'JOIN')) at = this.#relation(at + 1);
      else at = this.#symbol(at, '(') ? this.#closing.get(at)! + 1 : at + 1;
    }
  }
}

/** The indices of the tokens that name tables; nothing when parentheses do not match. */
export const sqlRelationTokens = (tokens: readonly SqlToken[]): Set<number> | null =>
  new RelationSearch(tokens).search();
