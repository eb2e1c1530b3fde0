// The runtime hands back a command line for a shell. It is read with a grammar much smaller than a shell's: a line that uses
// anything else is one that nobody has looked at.

export interface WrapperToken {
  readonly value: string;
  /** Where it begins in the text. */
  readonly start: number;
}

const PIECE = /'([^']*)'|"'"|[\w./:=@+,-]+/y;

export function tokenizeWrapperCommand(text: string, label = 'Sandbox wrapper'): WrapperToken[] {
  const tokens: WrapperToken[] = [];
  let at = 0;
  while (at < text.length) {
    if (text[at] === ' ') {
      at += 1;
      continue;
    }
    const start = at;
    let value = '';
    while (at < text.length && text[at] !== ' ') {
      PIECE.lastIndex = at;
      const piece = PIECE.exec(text);
      if (!piece) {
        const isOpen = text[at] === "'";
        throw new Error(`${label} has an ${isOpen ? 'unterminated argument' : 'unsupported argument encoding'}`);
      }
      value += piece[1] ?? (piece[0] === `"'"` ? "'" : piece[0]);
      at = PIECE.lastIndex;
    }
    tokens.push({ value, start });
  }
  return tokens;
}

export const quoteWrapperArgument = (value: string): string =>
  /^[\w./:=@+,-]+$/.test(value) ? value : `'${value.replaceAll("'", `'"'"'`)}'`;
