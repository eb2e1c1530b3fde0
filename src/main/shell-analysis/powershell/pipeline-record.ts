// Whether a pipeline gives something a value, as far as its first words show.
import type { PowerShellAnalysisContext } from './analysis-context.ts';
import type { ParserStage, PowerShellPipeline, PowerShellToken } from './tokens.ts';

const OPERATOR = /^[+\-*/]?=$/;
/**
 * Casts may stand before the variable, so in `[int]$x=3` the first group is `$x` and the second
 * `=`. A cast that itself holds a `]`, as in `[int[]]`, does not match.
 */
const CASTS = String.raw`(?:\[[^\]]*\])*`;
const VARIABLE = String.raw`\$(?:\{[^}]*\}|[\w:?]+)`;
const ASSIGNED = new RegExp(`^${CASTS}(${VARIABLE})([+\\-*/]?=)?`);
/**
 * Anchored at the end, so `$x.Name` does not pass as the variable `$x` when the operator is a word
 * of its own.
 */
const WHOLE_VARIABLE = new RegExp(`^${CASTS}(${VARIABLE})$`);

/**
 * `$Foo`, `${foo}` and `$FOO` become the same name `foo`.
 */
const nameOf = (variable: string) => variable.replace(/^\$\{?|\}$/g, '').toLowerCase();

export function buildPipelineRecord(stages: readonly ParserStage[], container?: true): PowerShellPipeline {
  const [first, second] = stages[0]?.tokens ?? [];
  const record = { stages, assign: [], compound: false, ...(container && { container }) };
  if (first?.kind !== 'word' || first.quoted) return record;
  const [, variable, operator] = ASSIGNED.exec(first.raw) ?? [];
  if (variable && operator) return { ...record, assign: [nameOf(variable)], compound: operator !== '=' };
  // The form with spaces, `$x += 3`, has its operator in the second word. Quoted, it would be an
  // argument.
  const next = second?.kind === 'word' && !second.quoted && OPERATOR.test(second.raw) ? second.raw : undefined;
  if (next !== undefined) {
    const [, whole] = WHOLE_VARIABLE.exec(first.raw) ?? [];
    return whole ? { ...record, assign: [nameOf(whole)], compound: next !== '=' } : { ...record, key: first.text };
  }
  // A bare name with `=` directly behind it, as in `Name=1`, gives the key `Name`.
  const [, key] = /^([A-Za-z_][\w-]*)=/.exec(first.raw) ?? [];
  return key === undefined ? record : { ...record, key };
}

/** How much one token asks of the analysis: each value that is given counts. */
export function countGrammarRecords(token: PowerShellToken, context: PowerShellAnalysisContext): number {
  context.count('recordScanChars', token.raw.length);
  if (token.kind === 'group' || token.quoted) return 1;
  if (OPERATOR.test(token.raw)) return 0;
  const [start, variable] = ASSIGNED.exec(token.raw) ?? [];
  // Cuts off the first variable but keeps its operator: `$a=$b=3` leaves `=$b=3`, which has two
  // signs and a value at the end, so 3. `$a=` leaves `=`, so 1, because the value is still to come
  // in a later token.
  const rest = variable === undefined ? '' : token.raw.slice(start!.replace(/[+\-*/]?=$/, '').length);
  if (!rest.includes('=')) return 1;
  return rest.split('=').length - 1 + (rest.endsWith('=') ? 0 : 1);
}
