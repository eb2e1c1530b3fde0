// The judgements of command lines as this host asks for them, with its own settings and environment.
import { readPermissionSettings } from '../permissions/settings/permission-settings.ts';
import { isDestructiveCommandText } from './destructive/destructive-text.ts';
import type { PreparedShellCommand, ShellPathViolation, ShellWalkOptions, StaticFloorResult } from './contracts.ts';
import { checkShellCommandPaths, collectShellCommandPaths } from './paths/path-checks.ts';
import { analyzePowerShell } from './powershell/analysis.ts';
import { isDestructivePowerShell } from './powershell/destructive.ts';
import { powerShellStaticFloor, powerShellTextFloor } from './powershell/static-floor.ts';
import { bashStaticFloor, floorSideFacts } from './floor/static-floor.ts';

/** Only what every child process is given for sure; any other variable counts as unknown. */
const hostOptions = (): ShellWalkOptions => {
  const { HOME, USER, LANG, TMPDIR } = process.env;
  return { dialect: 'bash', environment: { HOME, USER, LANG, TMPDIR } };
};

/** The first path of a command that is not open to it. */
export function checkCommandPaths(
  command: string,
  commandFolder: string,
  root: string,
  allowedDirectories: readonly string[],
): ShellPathViolation | null {
  const { blockReadsOutsideWorkingDirectories } = readPermissionSettings().permissions;
  const blocksReads = blockReadsOutsideWorkingDirectories === true;
  return checkShellCommandPaths(command, commandFolder, root, allowedDirectories, blocksReads, hostOptions());
}

/** Why not all paths of a command can be told from its words. */
export const unresolvedRequirementKind = (command: string, cwd: string): ShellPathViolation['kind'] | undefined =>
  collectShellCommandPaths(command, cwd, hostOptions()).unproven?.kind;

export interface CommandFindings {
  isProven: boolean;
  isDestructive: boolean;
  isReadOnly: boolean;
  sensitivePath?: string;
  exfiltration?: string;
}

function findingsOf(floor: StaticFloorResult, isDestructive: boolean): CommandFindings {
  const isProven = floor.outcome === 'static-complete';
  const { network, changesState } = floorSideFacts(floor);
  return {
    isProven,
    isDestructive,
    isReadOnly: isProven && !network && !changesState,
    ...(floor.sensitive && { sensitivePath: floor.sensitive }),
    ...(floor.exfiltration && { exfiltration: floor.exfiltration }),
  };
}

/** What a decision about a Bash command needs to know of it. */
export function inspectBashCommand(command: string | PreparedShellCommand, cwd: string): CommandFindings {
  const text = typeof command === 'string' ? command : command.command;
  const floor = bashStaticFloor(command, cwd, undefined, undefined, powerShellTextFloor);
  return findingsOf(floor, isDestructiveCommandText(text));
}

export function inspectPowerShellCommand(command: string, cwd: string): CommandFindings {
  const analysis = analyzePowerShell(command);
  return findingsOf(powerShellStaticFloor(analysis, cwd), isDestructivePowerShell(analysis));
}
