// Where in a file something is wrong, for the person who mends it by hand.

/** Of an error of the JSON parser. */
export function describeJsonParseError(error: unknown, text: string): string {
  const message = error instanceof Error ? error.message : '';
  const named = /line (\d+) column (\d+)/.exec(message);
  if (named) return `invalid JSON at line ${named[1]} column ${named[2]}`;
  const position = /position (\d+)/.exec(message)?.[1];
  if (position === undefined) return 'invalid JSON';
  const before = text.slice(0, Number(position));
  return `invalid JSON at line ${lineAt(text, before.length)} column ${before.length - before.lastIndexOf('\n')}`;
}

const lineAt = (text: string, position: number): number => text.slice(0, position).split('\n').length;

const TOKEN = /"(?:[^"\\]|\\[^])*"|[[\]{}:,]|[^\s"[\]{}:,]+/g;

/** The line on which rule `index` of a file of rules begins. */
export function ruleLineInSource(text: string, index: number): number | undefined {
  let depth = 0;
  let key = '';
  let element: number | undefined;
  for (const { 0: token, index: position } of text.matchAll(TOKEN)) {
    if (depth === 2 && element === index && token !== ']') return lineAt(text, position);
    if (depth === 1 && token.startsWith('"')) key = token;
    if (token === '{' || token === '[') {
      depth += 1;
      if (depth === 2 && token === '[' && key === '"rules"') element = 0;
    } else if (token === '}' || token === ']') {
      depth -= 1;
      if (element !== undefined && depth === 1) return undefined;
    } else if (token === ',' && depth === 2 && element !== undefined) element += 1;
  }
  return undefined;
}
