/*
 * Judges whether the opening words of a command may become a lasting allow rule, and names the
 * reason when they may not. The checks run in order and the first that holds decides. The last one
 * applies to wildcard rules only, since without a wildcard the words are the whole command.
 */
import { isDestructiveCommandArgv } from '../../shell-analysis/destructive/destructive-commands.ts';
import { aliasedProgramName } from '../../shell-analysis/programs/program-names.ts';
import { shellFloorChecks, shellRuleInspectionChecks } from '../../shell-analysis/rule-inspection.ts';
import { isOtherShell, isShellProgram } from '../../shell-analysis/programs/shell-invocation.ts';

/** They run whatever stands behind them. */
const RUNNERS = new Set(
  'python node deno bun php perl ruby lua rscript awk gawk npx bunx pnpx uvx ssh eval source . osascript'.split(' '),
);
/**
 * bun and deno stand in both tables: alone they are caught as runners, and with run behind them by
 * this table.
 */
const RUNNING_VERBS: Readonly<Record<string, readonly string[]>> = {
  npm: ['exec', 'x'],
  pnpm: ['exec', 'dlx'],
  yarn: ['exec', 'dlx'],
  bun: ['run', 'x'],
  deno: ['run', 'eval'],
  uv: ['run'],
  pipx: ['run'],
  poetry: ['run'],
  docker: ['run', 'exec'],
  podman: ['run', 'exec'],
};

/** Why commands that begin like this are never allowed for good; nothing when they may be. */
export function refusedAllowPrefix(words: readonly string[], wildcard: boolean): string | undefined {
  if (shellFloorChecks.argvFloor(words) !== undefined) return 'other-user';
  if (isDestructiveCommandArgv(words)) return 'destructive';
  return wildcard && runsAnything(words.slice(shellRuleInspectionChecks.programIndex(words)))
    ? 'broad-prefix'
    : undefined;
}

/** Nothing of the rule says what would run. */
function runsAnything([program, ...rest]: readonly string[]): boolean {
  if (program === undefined) return true;
  const name = aliasedProgramName(program).replace(/^python[\d.]+$/, 'python');
  // Options name nothing to run: "npm exec --yes" still has one operand and is refused, while "npm
  // exec tsc" has two and passes this check.
  const operands = rest.filter((word) => !word.startsWith('-'));
  if (operands.length === 0) return RUNNERS.has(name) || isShellProgram(name) || isOtherShell(name);
  return operands.length === 1 && Object.hasOwn(RUNNING_VERBS, name) && RUNNING_VERBS[name]!.includes(operands[0]!);
}
