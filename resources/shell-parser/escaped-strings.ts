/**
 * Turns the text between the quotes of a Bash `$'...'` string into the characters it stands for,
 * in one pass over its backslash escapes. The table holds the one-letter escapes; the numeric and
 * control forms are computed. A single escape that cannot be given faithfully clears a shared
 * flag, and the whole result becomes undefined.
 */
const named: Record<string, string> = {
  a: '\x07',
  b: '\b',
  e: '\x1b',
  E: '\x1b',
  f: '\f',
  n: '\n',
  r: '\r',
  t: '\t',
  v: '\v',
  '\\': '\\',
  "'": "'",
  '"': '"',
  '?': '?',
};

/** What `$'...'` stands for. Nothing for a NUL, which ends the string, and for single bytes above 127. */
export function decodeEscapedString(text: string): string | undefined {
  let decodable = true;
  const byte = (code: number) => {
    if (code === 0 || code > 127) decodable = false;
    return String.fromCharCode(code);
  };
  const decoded = text.replace(
    /\\(?:([0-7]{1,3})|x([\da-fA-F]{1,2})|u([\da-fA-F]{1,4})|U([\da-fA-F]{1,8})|c(.)|(.))/gs,
    (whole, octal?: string, hex?: string, short?: string, long?: string, control?: string, other?: string) => {
      // Three octal digits reach 511, so the low eight bits count: `\501` is 321, which leaves 65,
      // an "A".
      if (octal) return byte(Number.parseInt(octal, 8) & 255);
      if (hex) return byte(Number.parseInt(hex, 16));
      const point = short ?? long;
      if (point) {
        const code = Number.parseInt(point, 16);
        if (code === 0 || code > 0x10ffff || (code >= 0xd800 && code < 0xe000)) decodable = false;
        return decodable ? String.fromCodePoint(code) : '';
      }
      if (control) return byte(control.charCodeAt(0) & 31);
      return named[other ?? ''] ?? whole;
    },
  );
  return decodable ? decoded : undefined;
}
