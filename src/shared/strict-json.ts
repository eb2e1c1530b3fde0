// JSON from outside is read under limits, and what an ordinary reader lets pass in silence (a key written twice, a
// number too large to hold, text behind the document) is refused.
export interface StrictJsonOptions {
  /**
   * The outermost value has depth 0, so 3 admits four nested arrays. Values above STACK_SAFE_DEPTH
   * are lowered to it.
   */
  maxDepth?: number;
  /**
   * Containers and the values inside them count alike; keys do not. Without a number there is no
   * limit.
   */
  maxNodes?: number;
  maxObjectMembers?: number;
  maxArrayItems?: number;
  /**
   * Compared with the decoded key, so spelling a key with escapes does not get it past the set.
   */
  forbiddenKeys: ReadonlySet<string>;
  nullPrototypeObjects?: boolean;
  /**
   * When this is off, 1e400 is read as Infinity.
   */
  rejectNonFiniteNumbers?: boolean;
  /** Called once, at the first problem, with its place in the text; it throws the caller's error. */
  fail: (reason: string, offset: number) => never;
}

export interface StrictJsonByteOptions {
  maxBytes: number;
  maxDepth?: number;
  maxNodes?: number;
  maxObjectMembers?: number;
  maxArrayItems?: number;
}

/** Text that nests deeper would exhaust the stack before it reaches a limit that nobody set. */
const STACK_SAFE_DEPTH = 1000;

const DANGEROUS_KEYS: ReadonlySet<string> = new Set(['__proto__', 'prototype', 'constructor']);

/**
 * The sticky flag makes a match start exactly at lastIndex, which must be set before each exec. A
 * leading zero ends the integer part, so 01 matches as 0 and the 1 is left over as trailing
 * content.
 */
const NUMBER = /-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?/y;

export function parseStrictJsonText(text: string, options: StrictJsonOptions): unknown {
  return new Reader(text, options).readDocument();
}

export function parseStrictJson(bytes: Uint8Array, options: StrictJsonByteOptions): unknown {
  // The size is checked before decoding, so an oversized input costs no decoding work.
  if (bytes.byteLength === 0 || bytes.byteLength > options.maxBytes) throw new Error('strict-json-size-invalid');
  const { maxDepth = 32, maxNodes = 4096, maxObjectMembers = 256, maxArrayItems = 1024 } = options;
  // With fatal set, malformed UTF-8 throws the decoder's TypeError here and does not pass through
  // fail.
  return parseStrictJsonText(new TextDecoder('utf-8', { fatal: true }).decode(bytes), {
    maxDepth,
    maxNodes,
    maxObjectMembers,
    maxArrayItems,
    forbiddenKeys: DANGEROUS_KEYS,
    nullPrototypeObjects: true,
    rejectNonFiniteNumbers: true,
    fail: rejectOpaque,
  });
}

/** A sender learns nothing about where its text was refused. */
function rejectOpaque(): never {
  throw new Error('strict-json-rejected');
}

class Reader {
  readonly #text: string;
  readonly #options: StrictJsonOptions;
  readonly #maxDepth: number;
  /**
   * Offset of the next unread character. Each read method starts on its first character and leaves
   * this just behind its last.
   */
  #at = 0;
  #nodes = 0;

  constructor(text: string, options: StrictJsonOptions) {
    this.#text = text;
    this.#options = options;
    this.#maxDepth = Math.min(options.maxDepth ?? STACK_SAFE_DEPTH, STACK_SAFE_DEPTH);
  }

  readDocument(): unknown {
    const value = this.#readValue(0);
    this.#skipSpace();
    if (this.#at < this.#text.length) this.#fail('trailing content');
    return value;
  }

  /**
   * Objects and arrays call back into this method with depth + 1, so the check on depth also
   * bounds the recursion.
   */
  #readValue(depth: number): unknown {
    if (depth > this.#maxDepth) this.#fail('nesting too deep');
    this.#skipSpace();
    this.#nodes += 1;
    if (this.#nodes > (this.#options.maxNodes ?? Number.POSITIVE_INFINITY)) this.#fail('too many values');
    switch (this.#text[this.#at]) {
      case '{':
        return this.#readObject(depth);
      case '[':
        return this.#readArray(depth);
      case '"':
        return this.#readString();
    }
    // What follows the word is not checked here: truex gives true, and the caller then stumbles
    // over the x at offset 4.
    if (this.#takeWord('true')) return true;
    if (this.#takeWord('false')) return false;
    if (this.#takeWord('null')) return null;
    return this.#readNumber();
  }

  #readObject(depth: number): Record<string, unknown> {
    const { forbiddenKeys, maxObjectMembers = Number.POSITIVE_INFINITY, nullPrototypeObjects } = this.#options;
    const object: Record<string, unknown> = nullPrototypeObjects ? Object.create(null) : {};
    this.#at += 1;
    this.#skipSpace();
    if (this.#take('}')) return object;
    // A separate set finds duplicates, because a lookup on the object itself could also find
    // inherited names.
    const seen = new Set<string>();
    for (;;) {
      this.#skipSpace();
      // Kept because reading the key moves the position past it, while the refusals below should
      // point at its opening quote.
      const start = this.#at;
      if (this.#text[start] !== '"') this.#fail('expected a key');
      const key = this.#readString();
      if (forbiddenKeys.has(key)) this.#fail(`the key ${key} is not allowed`, start);
      if (seen.has(key)) this.#fail(`duplicate key ${JSON.stringify(key)}`, start);
      seen.add(key);
      if (seen.size > maxObjectMembers) this.#fail('too many object members', start);
      this.#skipSpace();
      if (!this.#take(':')) this.#fail("expected ':'");
      setMember(object, key, this.#readValue(depth + 1));
      this.#skipSpace();
      if (this.#take('}')) return object;
      if (!this.#take(',')) this.#fail("expected ',' or '}'");
    }
  }

  #readArray(depth: number): unknown[] {
    const { maxArrayItems = Number.POSITIVE_INFINITY } = this.#options;
    const items: unknown[] = [];
    this.#at += 1;
    this.#skipSpace();
    if (this.#take(']')) return items;
    for (;;) {
      // Checked before the next item is read: with a limit of 3, [1,1,1,1] fails at offset 7,
      // where the fourth item begins.
      if (items.length >= maxArrayItems) this.#fail('too many array items');
      // After a comma a value must follow, so [1,] fails here on the closing bracket.
      items.push(this.#readValue(depth + 1));
      this.#skipSpace();
      if (this.#take(']')) return items;
      if (!this.#take(',')) this.#fail("expected ',' or ']'");
    }
  }

  /**
   * Finds the closing quote first and leaves the escapes to JSON.parse. A backslash skips one
   * character, so in "a\" the last quote is passed over and the string counts as unterminated.
   */
  #readString(): string {
    const start = this.#at;
    for (let at = start + 1; at < this.#text.length; at += 1) {
      const code = this.#text.charCodeAt(at);
      if (code === 0x5c) {
        at += 1; // whatever is escaped does not end the string
      } else if (code === 0x22) {
        this.#at = at + 1;
        return this.#decode(start);
      } else if (code < 0x20) {
        this.#fail('control character in string', at);
      }
    }
    return this.#fail('unterminated string', start);
  }

  #decode(start: number): string {
    try {
      // The position already stands behind the closing quote, so the slice includes both quotes
      // and is a complete JSON string.
      return JSON.parse(this.#text.slice(start, this.#at)) as string;
    } catch {
      return this.#fail('invalid string', start);
    }
  }

  #readNumber(): number {
    NUMBER.lastIndex = this.#at;
    const lexeme = NUMBER.exec(this.#text)?.[0];
    if (lexeme === undefined) return this.#fail('unexpected token');
    const value = Number(lexeme);
    if (this.#options.rejectNonFiniteNumbers && !Number.isFinite(value)) this.#fail('number out of range');
    // The position moves after the range check, so a refused number is reported at its first
    // character.
    this.#at += lexeme.length;
    return value;
  }

  #take(character: string): boolean {
    if (this.#text[this.#at] !== character) return false;
    this.#at += 1;
    return true;
  }

  #takeWord(word: string): boolean {
    if (!this.#text.startsWith(word, this.#at)) return false;
    this.#at += word.length;
    return true;
  }

  #skipSpace(): void {
    for (;;) {
      // Past the end charCodeAt gives NaN, which equals none of the four codes, so the loop ends
      // there.
      const code = this.#text.charCodeAt(this.#at);
      if (code !== 0x20 && code !== 0x0a && code !== 0x0d && code !== 0x09) return;
      this.#at += 1;
    }
  }

  #fail(reason: string, offset: number = this.#at): never {
    // Parsing stops because the callback throws; the checks above rely on not getting control
    // back.
    return this.#options.fail(reason, offset);
  }
}

/** Assigning "__proto__" would change what the object inherits instead of giving it a member. */
function setMember(object: Record<string, unknown>, key: string, value: unknown): void {
  // For this one key defineProperty creates an own member, with flags equal to those of a plain
  // assignment.
  if (key !== '__proto__') object[key] = value;
  else Object.defineProperty(object, key, { value, enumerable: true, configurable: true, writable: true });
}
