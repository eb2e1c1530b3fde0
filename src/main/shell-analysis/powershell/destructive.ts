// Whether a PowerShell text could destroy data. A word that is not known counts as the worst that it could be.
import { isDestructiveCommandArgv } from '../destructive/destructive-commands.ts';
import type { PowerShellAnalysis } from './analysis.ts';
import { canonicalPowerShellName } from './catalogue.ts';
import { reachablePowerShellStages } from './nested-programs.ts';
import { makeStage, plainSigns, type PowerShellStage, withoutCallOperator } from './stage.ts';
import { buildPowerShellStaticProgram } from './static-program.ts';

/**
 * These count as destructive whatever their arguments are. The set holds full names in lower case,
 * so it must be asked with the canonical name, never with an alias such as "clc".
 */
const ALWAYS = new Set([
  ...['clear-content', 'clear-disk', 'clear-recyclebin', 'format-volume', 'initialize-disk', 'remove-partition'],
  ...['remove-itemproperty', 'stop-computer', 'restart-computer', 'remove-localuser'],
]);

function destroys(given: PowerShellStage): boolean {
  const { name, argv, visible } = withoutCallOperator(given);
  const cmdlet = canonicalPowerShellName(name);
  if (ALWAYS.has(cmdlet)) return true;
  const words = visible.slice(1).map((word) => plainSigns(word ?? ''));
  if (cmdlet === 'remove-item') return words.some((word) => /^-(?:r|f)/i.test(word) || /^@[A-Za-z_]/.test(word));
  return isDestructiveCommandArgv(argv);
}

export function isDestructivePowerShell({ syntax, context, analysisLimited }: PowerShellAnalysis): boolean {
  if (analysisLimited) return true;
  // Without pipelines there is no telling which blocks are reached, so every stage that could be
  // read is judged.
  if (!syntax.pipelines) return (syntax.readable ?? []).some((command) => destroys(makeStage(command)));
  const program = buildPowerShellStaticProgram(syntax.pipelines, context);
  return reachablePowerShellStages(syntax.pipelines, program).some(({ stage }) => destroys(stage));
}
