/*
 * Starts pwsh with a script on its command line that runs the user's profiles and then wraps their
 * prompt and line reading in reports. Only the nonce goes through a private file, which the script
 * reads and deletes before anything else. Unknown flags or a failed set-up lead to the caller's
 * plain plan instead.
 */
import type { PlainPlanBuilder, ShellLaunchPlan, TerminalInterpreter } from './launch-plan.ts';
import { NONCE_FILE_NAME } from './integration-parts.ts';
import { PrivateFiles } from './private-files.ts';

/**
 * Keys are in lower case because arguments are lowered before the lookup. A flag that is missing
 * here makes the launch a custom one.
 */
export const POWERSHELL_LAUNCH_FLAGS: Readonly<Record<string, 'login' | 'interactive' | 'ignored'>> = {
  '-l': 'login',
  '-login': 'login',
  '--login': 'login',
  '-i': 'interactive',
  '-interactive': 'interactive',
  '--interactive': 'interactive',
  '-nologo': 'ignored',
};

/**
 * Inside single quotes PowerShell only needs the quote itself doubled: it's becomes 'it''s'.
 */
const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`;

const nonceLoadingStatement = (file: string) =>
  `$global:__qor_nonce = [IO.File]::ReadAllText(${quoted(file)}).Trim(); Remove-Item -LiteralPath ${quoted(file)} -Force`;

// The user's profiles run first: what they do to the prompt stays, and the reports lie around it.
const POWERSHELL_INTEGRATION = `foreach ($__qor_profile in $PROFILE.AllUsersAllHosts, $PROFILE.AllUsersCurrentHost, $PROFILE.CurrentUserAllHosts, $PROFILE.CurrentUserCurrentHost) {
  if (Test-Path -LiteralPath $__qor_profile -PathType Leaf) { . $__qor_profile }
}
Remove-Variable __qor_profile
$global:__qor_user_prompt = $function:prompt
function global:__qor_encode([string]$text) {
  [regex]::Replace($text, '[%;\\x00-\\x1f\\x7f]', { param($match) '%{0:X2}' -f [int][char]$match.Value })
}
function global:__qor_report([string]$payload) { [Console]::Write([char]27 + ']133;' + $payload + [char]7) }
function global:prompt {
  $qorSucceeded = $?
  $qorExit = if ($qorSucceeded) { 0 } elseif ($global:LASTEXITCODE) { $global:LASTEXITCODE } else { 1 }
  __qor_report "D;$qorExit;$global:__qor_nonce"
  $qorBytes = [byte[]]::new(16)
  [Security.Cryptography.RandomNumberGenerator]::Fill($qorBytes)
  $qorToken = [Convert]::ToHexString($qorBytes).ToLowerInvariant()
  $qorPlace = __qor_encode $ExecutionContext.SessionState.Path.CurrentFileSystemLocation.ProviderPath
  __qor_report "P;Cwd=$qorPlace;Keys=emacs;Paste=0;NotFound=0;Edit=0;B=$qorToken;Pid=$PID;$global:__qor_nonce"
  __qor_report "A;$global:__qor_nonce"
  "$(& $global:__qor_user_prompt)" + [char]27 + ']133;B;' + $qorToken + [char]7
}`;

/**
 * Comes after the profiles, so a reader they set up is the one that gets wrapped. Without such a
 * function no command starts are reported. A blank line gives no report either, and the line is
 * handed on unchanged.
 */
const CLOSING_PART = `if (Test-Path function:PSConsoleHostReadLine) {
  $global:__qor_read_line = $function:PSConsoleHostReadLine
  function global:PSConsoleHostReadLine {
    $qorLine = & $global:__qor_read_line
    if ("$qorLine".Trim()) { __qor_report "C;cmdline_url=$(__qor_encode $qorLine);$global:__qor_nonce" }
    $qorLine
  }
}`;

export async function buildPowerShellLaunchPlan(
  { command, args }: TerminalInterpreter,
  env: Record<string, string>,
  nonce: string,
  plain: PlainPlanBuilder,
): Promise<ShellLaunchPlan> {
  // -Login becomes 'login', while -File has no meaning here and gives undefined, which ends in a
  // plain plan.
  const meanings = args.map((arg) => POWERSHELL_LAUNCH_FLAGS[arg.toLowerCase()]);
  if (meanings.includes(undefined)) return plain('custom-launch');
  const files = await PrivateFiles.create().catch(() => undefined);
  if (!files) return plain('setup-failed');
  try {
    await files.write(NONCE_FILE_NAME, nonce);
  } catch {
    // The plain plan cleans nothing up, so the folder is removed first.
    await files.remove();
    return plain('setup-failed');
  }
  const load = nonceLoadingStatement(files.at(NONCE_FILE_NAME));
  const text = [load, POWERSHELL_INTEGRATION, CLOSING_PART, ''].join('\n');
  // pwsh accepts -Login only as its first argument. The other known flags are not passed on, since
  // -NoExit keeps the shell open anyway.
  const login = meanings.includes('login') ? ['-Login'] : [];
  return {
    ...{ command, env, nonce, marksPromptEnd: true, cleanup: files.remove },
    args: [...login, '-NoProfile', '-NoExit', '-Command', text],
  };
}
