// The commands of a PowerShell text, in the form in which the user's rules are matched against them.
import { LITERAL_LENGTH_REASON, RUNTIME_EVALUATION_REASON } from '../limits.ts';
import { isOverLongCommand } from '../prepared-command.ts';
import { analyzePowerShell, type PowerShellAnalysis } from './analysis.ts';
import { makeStage, visibleCommand } from './stage.ts';
import { buildPowerShellStaticProgram } from './static-program.ts';

/**
 * `ok` says that the text could be parsed, not that the commands are complete; for that `opaque`
 * must be null as well. In the other case `visible` holds what could still be read, possibly
 * nothing.
 */
export type PowerShellRuleShape =
  | {
      readonly ok: true;
      readonly commands: readonly (readonly string[])[];
      /** Why the commands are not all that runs. */
      readonly opaque: string | null;
      readonly exactLiteralEvaluation?: true;
    }
  | { readonly ok: false; readonly reason: string; readonly visible: readonly (readonly string[])[] };

export function powerShellRuleShape(
  given: string | PowerShellAnalysis,
  { restrictionsOnly = false }: { restrictionsOnly?: boolean } = {},
): PowerShellRuleShape {
  const text = typeof given === 'string' ? given : given.command;
  // Checked before parsing, so an overlong text costs no work. When just restrictions are asked
  // for, the length does not matter, and the commands are still looked at.
  if (!restrictionsOnly && isOverLongCommand(text)) return { ok: false, reason: LITERAL_LENGTH_REASON, visible: [] };
  const analysis = typeof given === 'string' ? analyzePowerShell(given) : given;
  if (analysis.analysisLimited) return { ok: false, reason: 'PowerShell structural limit exceeded', visible: [] };
  // The shape is kept with the analysis, one for each mode, so asking again about the same
  // analysis does not build it anew. A text given as a string is analysed again on each call.
  const { facts } = analysis.context;
  const key = restrictionsOnly ? 'restriction-shape' : 'rule-shape';
  const shape = (facts.get(key) as PowerShellRuleShape | undefined) ?? shapeOf(analysis);
  facts.set(key, shape);
  return shape;
}

function shapeOf({ syntax, context }: PowerShellAnalysis): PowerShellRuleShape {
  if (!syntax.pipelines) {
    // These stages carry the default proof, which is unproven; just their words are used.
    const commands = (syntax.readable ?? []).map((command) => visibleCommand(makeStage(command)));
    return { ok: false, reason: syntax.reason, visible: commands.filter((words) => words !== undefined) };
  }
  const { stages, dynamic, encodedReason, literalEvaluation, permissionPatternData } = buildPowerShellStaticProgram(
    syntax.pipelines,
    context,
  );
  // An encoded part takes the exactness away, even when the evaluation itself is literal.
  const isExact = literalEvaluation !== null && encodedReason === null;
  // Patterns that are mere data do not open a text: `Get-ChildItem -Filter *.ts` keeps `opaque`
  // null.
  const isOpen = dynamic && !isExact && !permissionPatternData;
  // A text with a reason is still `ok`. The reason for an encoded part is more precise and goes
  // before the general one.
  return {
    ok: true,
    commands: stages.map((stage) => visibleCommand(stage)).filter((words) => words !== undefined),
    opaque: encodedReason ?? (isOpen ? RUNTIME_EVALUATION_REASON : null),
    ...(isExact && { exactLiteralEvaluation: true }),
  };
}
