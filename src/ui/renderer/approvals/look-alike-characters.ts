// Letters and signs of a command that pass for others. Words of a language that the user may well write are let be.

const LETTER = /\p{L}/u;
const WORDS = /[\p{L}\p{M}\p{Nd}]+/gu;

/** Dashes, quotes, slashes, dots and blanks that a shell reads otherwise than the signs they look like. */
const SIGN =
  /[\u00a0\u037e\u0589\u05c3\u2000-\u200a\u2010-\u201f\u2024\u202f\u2039\u203a\u2044\u205f\u2212\u2215\u2216\u2223\u2236\u2217\u3000\ua789\ufe52-\ufe6b\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff5e]/u;
const INVISIBLE = /[\p{Default_Ignorable_Code_Point}\u202a-\u202e\u2066-\u2069]/u;
/** Latin letters and digits in another width or style. */
const STYLED = /[\uff10-\uff19\uff21-\uff3a\uff41-\uff5a\u{1d400}-\u{1d7ff}]/u;
const FOREIGN_LETTER =
  /[\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Armenian}\p{Script=Cherokee}\p{Script=Coptic}\p{Script=Lisu}]/u;

/** Each has a Latin twin. */
const TWINS = new Set('аеорсухіјѕһԁԛԝүАВЕКМНОРСТУХІЈЅҮԌԚԜαικνορτυχΑΒΕΖΗΙΚΜΝΟΡΤΥΧϲϳօոսցһՕՏՍ');
const TWIN_AMONG_LATIN = /\p{Script=Latin}/u;

const SCRIPTS = [
  'Latin',
  'Cyrillic',
  'Greek',
  'Armenian',
  'Cherokee',
  'Coptic',
  'Lisu',
  'Hebrew',
  'Arabic',
  'Han',
  'Hangul',
  'Hiragana',
  'Katakana',
  'Bopomofo',
].map((name) => ({ name, pattern: new RegExp(`\\p{Script=${name}}`, 'u') }));

/** Written together every day. */
const TOGETHER = [
  ['Latin', 'Han', 'Hiragana', 'Katakana'],
  ['Latin', 'Han', 'Hangul'],
  ['Latin', 'Han', 'Bopomofo'],
];

const isCandidate = (character: string) =>
  SIGN.test(character) || INVISIBLE.test(character) || STYLED.test(character) || FOREIGN_LETTER.test(character);

/** Each once, in the order in which they come. */
export function lookAlikeCharacters(command: string): string[] {
  const flagged = new Set<string>();
  for (const character of command) {
    if (SIGN.test(character) || INVISIBLE.test(character) || STYLED.test(character)) flagged.add(character);
  }
  for (const [word] of command.matchAll(WORDS)) for (const character of flaggedIn(word)) flagged.add(character);
  return Array.from(command).filter((character) => flagged.delete(character));
}

function flaggedIn(word: string): string[] {
  const characters = Array.from(word);
  const candidates = characters.filter(isCandidate);
  if (candidates.length === 0) return [];
  const letters = characters.filter((character) => LETTER.test(character));
  if (isUnusualMixture(letters)) return candidates;
  const passesForLatin = TWIN_AMONG_LATIN.test(word) || letters.every((letter) => TWINS.has(letter));
  return passesForLatin ? characters.filter((character) => TWINS.has(character)) : [];
}

function isUnusualMixture(letters: readonly string[]): boolean {
  const scripts = new Set(
    letters.map((letter) => SCRIPTS.find(({ pattern }) => pattern.test(letter))?.name ?? 'other'),
  );
  return scripts.size > 1 && !TOGETHER.some((usual) => [...scripts].every((script) => usual.includes(script)));
}

const MOST_LISTED = 12;

export function listLookAlikes(command: string): string | undefined {
  const found = lookAlikeCharacters(command).map((character) => {
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0');
    return `${character} U+${code}`;
  });
  if (found.length === 0) return undefined;
  return found.length > MOST_LISTED ? `${found.slice(0, MOST_LISTED).join(', ')}, …` : found.join(', ');
}
