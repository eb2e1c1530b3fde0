// Models mark formulas in four ways: $..$, $$..$$, \(..\) and \[..\]. The parser is given one of them, so that a price
// in dollars stays a price.
const FENCE = /^ {0,3}(?<fence>`{3,}|~{3,})[^\n]*\n[\s\S]*?(?:^ {0,3}\k<fence>[`~]*[ \t]*$|$(?![\s\S]))/;
const CODE = /(?<ticks>`+)(?!`)[\s\S]*?[^`]\k<ticks>(?!`)/;
const DISPLAYED = [/\\\[(?<brackets>[\s\S]+?)\\\]/, /\$\$(?<double>[\s\S]+?)\$\$/];
const PARENTHESES = /\\\((?<parentheses>[^\n]+?)\\\)/;
/** A closing sign stands behind the formula and before no digit: "$5 and $10" is none. */
const SINGLE = /(?<![\\$])\$(?![\s$])(?<single>(?:\\.|[^\\$\n])*?[^\s\\$])\$(?![\d$])/;

const patterns = [FENCE, CODE, ...DISPLAYED, PARENTHESES, SINGLE];
const marks = new RegExp(patterns.map(({ source }) => `(?:${source})`).join('|'), 'gm');

export function unifyFormulaMarks(text: string): string {
  if (!/\$|\\[([]/.test(text)) return text;
  return text.replace(marks, (whole: string, ...rest: unknown[]) => {
    const found = rest.at(-1) as Record<string, string | undefined>;
    const display = found['brackets'] ?? found['double'];
    if (display !== undefined) return displayed(display);
    const inline = found['parentheses'] ?? found['single'];
    return inline === undefined ? whole : `$$${inline.trim()}$$`;
  });
}

/** On lines of its own a formula keeps its place, which may be within a list. */
const displayed = (formula: string) =>
  /^[ \t]*\n[\s\S]*\n[ \t]*$/.test(formula) ? `$$${formula}$$` : `$$\\displaystyle ${formula.trim()}$$`;
