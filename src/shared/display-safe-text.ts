// What a name shows and what it is can differ: control, invisible and reordering characters hide or turn text around.
const CONTROL = /[\p{Cc}\u2028\u2029]/u;
const NON_WHITESPACE_CONTROL = /[[\p{Cc}\u2028\u2029]--[\t\n\r]]/v;
const INVISIBLE_OR_REORDERING = /[[\p{Cc}\p{Default_Ignorable_Code_Point}\u202A-\u202E\u2066-\u2069]--[\t\n\r]]/v;
const EVERY_INVISIBLE_OR_REORDERING = new RegExp(INVISIBLE_OR_REORDERING, 'gv');

export function hasControlChars(text: string): boolean {
  return CONTROL.test(text);
}

export function hasNonWhitespaceControlChars(text: string): boolean {
  return NON_WHITESPACE_CONTROL.test(text);
}

export function hasInvisibleOrReorderingChars(text: string): boolean {
  return INVISIBLE_OR_REORDERING.test(text);
}

export function displaySafeLabel(value: unknown, maxChars?: number): string {
  if (typeof value !== 'string') return '';
  return value.replace(EVERY_INVISIBLE_OR_REORDERING, '').replace(/\s+/g, ' ').trim().slice(0, maxChars);
}

/** The same for texts of several lines. */
export const displaySafeText = (text: string): string => text.replace(EVERY_INVISIBLE_OR_REORDERING, '');
