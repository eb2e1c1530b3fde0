// PowerShell as the user's rules and the decisions about calls ask about it.
import type { PowerShellReader } from '../../permissions/rules/powershell-rules.ts';
import { analyzePowerShell } from './analysis.ts';
import { powerShellRuleShape } from './rule-shape.ts';
import { buildPowerShellStaticProgram } from './static-program.ts';
import { powerShellTextFloor } from './static-floor.ts';

const UNPROVEN = 'PowerShell argument vector is not proven';

/**
 * Either the whole text is a literal evaluation, or each command in it must be proven by itself. A
 * single unproven command makes the whole text unproven.
 */
export const provePowerShellArgv: PowerShellReader['proveArgv'] = (command) => {
  const { syntax, context, analysisLimited } = analyzePowerShell(command);
  if (analysisLimited || !syntax.pipelines) return { proven: false, reason: UNPROVEN };
  const { stages, literalEvaluation } = buildPowerShellStaticProgram(syntax.pipelines, context);
  const isProven = literalEvaluation !== null || stages.every(({ proof }) => proof.kind === 'static-complete');
  // `every` is true for an empty list, so without the length check a text that runs no command
  // would count as proven.
  return isProven && stages.length > 0 ? { proven: true } : { proven: false, reason: UNPROVEN };
};

export const powerShellReader: PowerShellReader = {
  // The flag comes as a plain argument and is passed on as an option. Undefined falls back to
  // false there, which keeps the length limit in force.
  extractCommands: (command, restrictionsOnly) => powerShellRuleShape(command, { restrictionsOnly }),
  staticFloor: (command, cwd) => powerShellTextFloor(command, cwd),
  proveArgv: provePowerShellArgv,
};
