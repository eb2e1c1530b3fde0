// Which words of a message tell what it is about. Every message is compared with every note, and "what is the" is in all.

const COMMON_WORDS = new Set(
  `a about all am an and any are as at be been but by can could did do does done for from get had has have how i if in
  into is it its just let like make may me more my need no not now of on one or our out please should so some such than
  that the their them then there these they this to up us use want was we were what when where which who why will with
  would you your`.split(/\s+/),
);
// Korean joins its particles to the word, which then is not found without them.
const PARTICLE = /(?<=\p{Script=Hangul}{2})(?:에서|에게|으로|까지|부터|은|는|이|가|을|를|에|의|로|와|과|도|만)$/u;
const MAX_TERMS = 40;

export const searchableText = (text: string): string => text.normalize('NFKC').toLocaleLowerCase();

export function searchTerms(query: string): string[] {
  const words = searchableText(query).match(/[\p{L}\p{N}]+/gu) ?? [];
  const telling = words.filter((word) => !COMMON_WORDS.has(word) && !/^[a-z]$/.test(word));
  const terms = (telling.length > 0 ? telling : words).map((word) => word.replace(PARTICLE, ''));
  return [...new Set(terms)].slice(0, MAX_TERMS);
}
