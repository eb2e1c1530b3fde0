/*
 * Checks that formula marks become double dollars, while prices and code keep their dollar signs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { unifyFormulaMarks } from './formula-marks.ts';

// Each pair is input and expected output; equal halves mean nothing may change. The last fence is
// never closed, so it runs to the end.
for (const [text, unified] of [
  ['so $x^2$ grows', 'so $$x^2$$ grows'],
  [String.raw`so \(x_i\) grows`, 'so $$x_i$$ grows'],
  [String.raw`\[ a + b \]`, String.raw`$$\displaystyle a + b$$`],
  ['- item\n  \\[\n  a\n  \\]', '- item\n  $$\n  a\n  $$'],
  ['it costs $5 and $10, or $5-$10', 'it costs $5 and $10, or $5-$10'],
  ['`$x$` is code, $y$ is not', '`$x$` is code, $$y$$ is not'],
  ['```sh\necho $HOME $PATH$\n```\n$y$', '```sh\necho $HOME $PATH$\n```\n$$y$$'],
  ['```sh\nstill open: $x$', '```sh\nstill open: $x$'],
] as const) {
  test(`formulas in ${JSON.stringify(text)}`, () => assert.equal(unifyFormulaMarks(text), unified));
}
