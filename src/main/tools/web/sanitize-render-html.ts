import { findTagEnd } from './html-tree.ts';

// Takes out of a page what would load other pages or lead to them. The frame that shows it is closed in any case; this
// tells the user, and the agent, what would not have worked.

interface Rule {
  readonly warning: string;
  readonly apply: (html: string) => string;
}

const ATTRIBUTE_VALUE = String.raw`\s*=\s*("[^"]*"|'[^']*'|[^\s>]+)`;
const SOURCE = new RegExp(String.raw`[\s/]src${ATTRIBUTE_VALUE}`, 'gi');
const TARGET = new RegExp(String.raw`[\s/]href${ATTRIBUTE_VALUE}`, 'gi');

const RULES: readonly Rule[] = [
  { warning: 'removed <iframe>', apply: (html) => withoutElements(html, 'iframe') },
  { warning: 'removed <iframe>', apply: (html) => changeTags(html, 'iframe', () => '') },
  { warning: 'removed <object>', apply: (html) => withoutElements(html, 'object') },
  { warning: 'removed <embed>', apply: (html) => changeTags(html, 'embed', () => '') },
  { warning: 'removed <frame>', apply: (html) => changeTags(html, 'frame', () => '') },
  { warning: 'removed <frameset>', apply: (html) => withoutElements(html, 'frameset') },
  {
    warning: 'removed <meta refresh>',
    apply: (html) => changeTags(html, 'meta', (tag) => (/http-equiv\s*=\s*["']?refresh/i.test(tag) ? '' : tag)),
  },
  {
    warning: 'removed <script src>',
    apply: (html) => changeTags(html, 'script', (tag) => tag.replace(SOURCE, '')),
  },
  {
    warning: 'removed <a href>',
    apply: (html) =>
      changeTags(html, 'a', (tag) =>
        tag.replace(TARGET, (whole, value: string) => (/^["']?#/.test(value) ? whole : '')),
      ),
  },
];

/** What is left when something goes may be such a thing again. */
const MAX_PASSES = 10;

export function sanitizeRenderHtml(html: string): { sanitized: string; warnings: string[] } {
  const applied = new Set<Rule>();
  let sanitized = html;
  for (let pass = 0; pass < MAX_PASSES; pass += 1) {
    const before = sanitized;
    for (const rule of RULES) {
      const after = rule.apply(sanitized);
      if (after !== sanitized) applied.add(rule);
      sanitized = after;
    }
    if (sanitized === before) break;
  }
  return { sanitized, warnings: RULES.filter((rule) => applied.has(rule)).map(({ warning }) => warning) };
}

/** From the opening tag to the next closing one. */
function withoutElements(html: string, name: string): string {
  const opening = new RegExp(`<${name}\\b`, 'gi');
  const closing = new RegExp(`</${name}\\s*>`, 'gi');
  let kept = '';
  let from = 0;
  for (let start = opening.exec(html); start; start = opening.exec(html)) {
    closing.lastIndex = start.index;
    if (!closing.test(html)) break; // nor does any later one end
    kept += html.slice(from, start.index);
    from = closing.lastIndex;
    opening.lastIndex = from;
  }
  return kept + html.slice(from);
}

/** A tag without an end reaches to the end of the text: what the page is wrapped in would close it. */
function changeTags(html: string, name: string, change: (tag: string) => string): string {
  const opening = new RegExp(`<${name}(?![\\w-])`, 'gi');
  let kept = '';
  let from = 0;
  for (let start = opening.exec(html); start; start = opening.exec(html)) {
    const found = findTagEnd(html, opening.lastIndex);
    const end = found === -1 ? html.length : found + 1;
    kept += html.slice(from, start.index) + change(html.slice(start.index, end));
    from = end;
    opening.lastIndex = end;
  }
  return kept + html.slice(from);
}
