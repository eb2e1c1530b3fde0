import { execFileSync, type ExecFileSyncOptionsWithStringEncoding } from 'node:child_process';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { HOME_DIRECTORY_DACL } from './home-directory-dacl.ts';
import { win32SystemBinary } from './system-binary.ts';

// Changes of access lists run in Windows PowerShell, which every Windows has. Never run on Windows yet.
export interface PowerShellCommand {
  readonly file: string;
  readonly args: readonly string[];
  readonly options: ExecFileSyncOptionsWithStringEncoding & { readonly input: string; readonly env: NodeJS.ProcessEnv };
}

export type RunPowerShell = (command: PowerShellCommand) => string;

export const runPowerShell: RunPowerShell = ({ file, args, options }) => execFileSync(file, args, options);

const TIME_LIMIT_MS = TOOL_TIMEOUT_POLICY.windowsAclHostStartupMs + TOOL_TIMEOUT_POLICY.windowsAclRequestMs;

// The script comes through standard input: a command line has a limit, and other programs can read it.
const READ_SCRIPT = '$s=[Console]::In.ReadToEnd(); & ([ScriptBlock]::Create($s))';

const PREAMBLE = `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$request = $env:QOR_DACL_REQUEST | ConvertFrom-Json
$identity = [System.Security.Principal.WindowsIdentity]::GetCurrent()
$user = $identity.User
$principal = New-Object System.Security.Principal.WindowsPrincipal $identity
$elevated = $principal.IsInRole([System.Security.Principal.WindowsBuiltInRole]::Administrator)
Add-Type -TypeDefinition @'
${HOME_DIRECTORY_DACL}
'@
`;

/** What the script does with `$request` and `HomeDirectoryDacl`, as a command that is ready to run. */
export function powerShellCommand(
  script: string,
  request: object,
  { noLogo = false, environment = process.env }: { noLogo?: boolean; environment?: NodeJS.ProcessEnv } = {},
): PowerShellCommand {
  const encoded = Buffer.from(READ_SCRIPT, 'utf16le').toString('base64');
  return {
    file: win32SystemBinary('WindowsPowerShell/v1.0/powershell', environment),
    args: [...(noLogo ? ['-NoLogo'] : []), '-NoProfile', '-NonInteractive', '-EncodedCommand', encoded],
    options: {
      encoding: 'utf8',
      input: PREAMBLE + script,
      env: { ...windowsPowerShellEnv(environment), QOR_DACL_REQUEST: JSON.stringify(request) },
      timeout: TIME_LIMIT_MS, // one that hangs would hold the whole start
      windowsHide: true,
    },
  };
}

/** Another PowerShell's modules, named in the environment, would be loaded into this one. */
export const windowsPowerShellEnv = (environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(environment).filter(([name]) => name.toLowerCase() !== 'psmodulepath'));
