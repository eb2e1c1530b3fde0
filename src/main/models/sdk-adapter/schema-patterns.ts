// Some endpoints compile the patterns of tool schemas with engines that know no shorthand classes, and refuse the whole
// request for one of them. Written out, a class means the same everywhere.
const CLASSES: Record<string, string> = { d: '0-9', w: 'A-Za-z0-9_', s: ' \\t\\n\\r\\f\\v' };
const NEGATED: Record<string, string> = { D: CLASSES.d!, W: CLASSES.w!, S: CLASSES.s! };

/** The same value when nothing had to change. */
export function rewriteSchemaPatterns<T>(schema: T): T {
  return rewrite(schema) as T;
}

function rewrite(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) {
    const items = value.map(rewrite);
    return items.every((item, index) => item === value[index]) ? value : items;
  }
  let changed = false;
  const entries = Object.entries(value).map(([key, member]): [string, unknown] => {
    const next = key === 'pattern' && typeof member === 'string' ? rewritePattern(member) : rewrite(member);
    changed ||= next !== member;
    return [key, next];
  });
  return changed ? Object.fromEntries(entries) : value;
}

function rewritePattern(pattern: string): string {
  if (!pattern.includes('\\')) return pattern;
  let inClass = false;
  return pattern.replace(/\\[^]|[^]/g, (piece) => {
    if (piece === '[') inClass = true;
    if (piece === ']') inClass = false;
    if (piece.length < 2) return piece;
    const letter = piece.slice(1);
    if (Object.hasOwn(CLASSES, letter)) return inClass ? CLASSES[letter]! : `[${CLASSES[letter]}]`;
    if (Object.hasOwn(NEGATED, letter) && !inClass) return `[^${NEGATED[letter]}]`;
    return piece;
  });
}
