// Some shapes are a long run of characters and then the part that proves them, such as the at sign after a name. Tried
// from every character of a run that lacks its proof, a page of such text would hold the program for many seconds.
// Their patterns therefore make the proof an optional group named `proof`: a run without it is passed in one step, and
// is no match.
type Replace = (match: RegExpExecArray) => string;

export function replaceWholeMatches(text: string, pattern: RegExp, replace: Replace): string {
  if (text.search(pattern) === -1) return text; // nearly always, and much cheaper than asking for all matches
  let output = '';
  let copied = 0;
  for (const match of wholeMatches(text, pattern)) {
    output += text.slice(copied, match.index) + replace(match);
    copied = match.index + match[0].length;
  }
  return copied === 0 ? text : output + text.slice(copied);
}

export function* wholeMatches(text: string, pattern: RegExp): Generator<RegExpExecArray> {
  for (const match of text.matchAll(pattern)) {
    if (!match.groups || match.groups['proof'] !== undefined) yield match;
  }
}
