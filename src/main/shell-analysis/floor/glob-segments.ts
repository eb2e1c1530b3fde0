// Whether a name with pattern signs in it can stand for a given name. Nothing is looked up on disk.
const PATTERN = /[*?[\]]/;

/** What the pattern begins with for sure. */
function literalLead(pattern: string): string {
  const lead = /^(?:\\[^]|[^*?[\]])*/.exec(pattern)![0].replace(/\\([^])/g, '$1');
  return lead.replace(/[^\w.-]/g, '');
}

export const hasPatternSigns = (text: string): boolean => PATTERN.test(text);

type Matcher = (character: string) => boolean;

/** One matcher for each place, "*" where anything may follow; nothing when a class cannot be read. */
function compile(pattern: string): (Matcher | '*')[] | undefined {
  const places: (Matcher | '*')[] = [];
  for (let i = 0; i < pattern.length; i++) {
    const character = pattern[i]!;
    if (character === '\\' && i + 1 < pattern.length) {
      const escaped = pattern[++i]!;
      places.push((each) => each === escaped);
    } else if (character === '*') places.push('*');
    else if (character === '?') places.push(() => true);
    else if (character === '[') {
      const end = pattern.indexOf(']', i + 2);
      if (end < 0) return undefined;
      const members = pattern
        .slice(i + 1, end)
        .replace(/^!/, '^')
        .replace(/[[\]\\]/g, String.raw`\$&`);
      try {
        const member = new RegExp(`^[${members}]$`, 's');
        places.push((each) => member.test(each));
      } catch {
        return undefined;
      }
      i = end;
    } else places.push((each) => each === character);
  }
  return places;
}

/** Short beginnings ("*", "a*") fit every folder: they count only where `shortLeadAllowed` says so. */
export function globSegmentMatches(pattern: string, name: string, shortLeadAllowed = false): boolean {
  if (hasPatternSigns(pattern)) {
    if (name.startsWith('.') && !pattern.startsWith('.')) return false;
    if (!shortLeadAllowed && literalLead(pattern).length < 2) return false;
  }
  const places = compile(pattern);
  if (!places) return true;
  const skipStars = (from: number, into: Set<number>) => {
    into.add(from);
    for (let at = from; places[at] === '*'; at++) into.add(at + 1);
  };
  let positions = new Set<number>();
  skipStars(0, positions);
  for (const character of name) {
    const next = new Set<number>();
    for (const at of positions) {
      const place = places[at];
      if (place === '*') skipStars(at, next);
      else if (place?.(character)) skipStars(at + 1, next);
    }
    positions = next;
  }
  return positions.has(places.length);
}
