// How the user's own shell is started so that it reports its prompts and commands, without a change to any of the user's
// files: private start-up files run the user's own and load the integration last. Where that cannot be done the shell runs
// as it is, and the terminal says why.
import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { basename, win32 } from 'node:path';
import type { TerminalSessionInfo } from '../../shared/terminal-session.ts';
import { win32SystemBinary } from '../home/windows/system-binary.ts';
import { createLogger } from '../logging/logger.ts';
import type { ChildEnvironment } from '../shell-analysis/shells/child-environment.ts';
import { shellQuote } from '../../shared/shell-quote.ts';
import { bashIntegrationScript } from './bash-integration.ts';
import { buildPowerShellLaunchPlan } from './power-shell-launch.ts';
import { PrivateFiles } from './private-files.ts';
import { NONCE_FILE_NAME, nonceLoadingLine, ZSH_RC } from './shell-integration.ts';

const log = createLogger('terminal');

export interface TerminalInterpreter {
  readonly command: string;
  readonly args: readonly string[];
}

type PlainShellReason = NonNullable<TerminalSessionInfo['integrationUnavailableReason']>;

export interface ShellLaunchPlan extends TerminalInterpreter {
  readonly env: Record<string, string>;
  /**
   * Marks the shell's reports as genuine. A plain plan has one too, but its shell is never told
   * it.
   */
  readonly nonce: string;
  readonly marksPromptEnd: boolean;
  readonly integrationUnavailableReason?: PlainShellReason;
  /** Removes what was written for the shell, once it has ended. */
  readonly cleanup: () => Promise<void>;
}

/**
 * Handed to the PowerShell builder as well, so that both builders fall back to the same unchanged
 * interpreter and differ only in the reason.
 */
export type PlainPlanBuilder = (reason: PlainShellReason) => ShellLaunchPlan;

/**
 * Backslashes are turned first, so a Windows path is also understood on other platforms:
 * C:\Tools\pwsh.exe becomes C:/Tools/pwsh.exe, then pwsh.exe, then pwsh.
 */
export const shellNameOf = (command: string): string => basename(command.replaceAll('\\', '/')).replace(/\.exe$/i, '');

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() === true;

export function resolveTerminalInterpreter(
  platform: NodeJS.Platform = process.platform,
  environment: ChildEnvironment = process.env,
  isExecutableFile: (path: string) => boolean = isFile,
): TerminalInterpreter {
  if (platform !== 'win32') {
    // An empty SHELL counts as unset, and the platform's default is taken.
    const command = environment['SHELL'] || (platform === 'darwin' ? '/bin/zsh' : '/bin/bash');
    if (!command.startsWith('/')) throw new Error('terminal interpreter must be an absolute path');
    return { command, args: ['-l', '-i'] };
  }
  // The first pwsh.exe that exists wins, then COMSPEC, then the system's cmd. With cmd the
  // terminal still opens, but buildShellLaunchPlan answers a plain plan for it.
  const command =
    powerShellCandidates(environment).find(isExecutableFile) ??
    environment['COMSPEC'] ??
    win32SystemBinary('cmd', environment as NodeJS.ProcessEnv);
  if (!win32.isAbsolute(command) || !/\.exe$/i.test(command)) {
    throw new Error('terminal interpreter must be an absolute native executable');
  }
  return { command, args: [] };
}

function powerShellCandidates(environment: ChildEnvironment): string[] {
  // Windows ignores case in variable names, but a copied environment object does not, so a
  // variable spelled Path has to be searched for.
  const named = (name: string) => Object.entries(environment).find(([key]) => key.toUpperCase() === name)?.[1];
  const isDrivePath = (path: string) => /^[a-z]:[\\/]/i.test(path);
  // A PATH entry may stand in quotes, which are not part of the folder: "C:\Tools" becomes
  // C:\Tools.
  const folders = (environment['PATH'] ?? named('PATH') ?? '')
    .split(';')
    .map((folder) => (/^".*"$/.test(folder) ? folder.slice(1, -1) : folder));
  const programs = named('PROGRAMFILES');
  if (programs) folders.push(win32.join(programs, 'PowerShell', '7'));
  // Entries that do not begin with a drive are dropped. A relative or empty one would otherwise
  // make the choice depend on the current folder.
  return folders.filter(isDrivePath).map((folder) => win32.join(folder, 'pwsh.exe'));
}

/**
 * Where the integration cannot be set up, this answers a plain plan with the reason rather than
 * throwing. The checks that need no files come first, so those refusals leave nothing on disk.
 * Once the folder exists, either the returned plan's cleanup removes it or the catch below does.
 */
export async function buildShellLaunchPlan(
  interpreter: TerminalInterpreter,
  environment: ChildEnvironment,
): Promise<ShellLaunchPlan> {
  const nonce = randomBytes(32).toString('hex');
  const env = Object.fromEntries(
    Object.entries(environment).filter((entry): entry is [string, string] => entry[1] !== undefined),
  );
  const plain: PlainPlanBuilder = (integrationUnavailableReason) => ({
    ...interpreter,
    ...{ env, nonce, marksPromptEnd: false, integrationUnavailableReason },
    cleanup: async () => {},
  });
  const shell = shellNameOf(interpreter.command);
  if (shell === 'pwsh') return buildPowerShellLaunchPlan(interpreter, env, nonce, plain);
  if (shell !== 'zsh' && shell !== 'bash') return plain('unsupported-shell');
  if (!env['HOME']) return plain('missing-home');
  const { args } = interpreter;
  const isInteractive = args.includes('-i') || args.includes('--interactive');
  const isKnown = args.every((arg) => ['-l', '-i', '--login', '--interactive'].includes(arg));
  // The bash plan replaces the arguments altogether, so a flag not known here would be lost. For
  // example, -l -i goes on, while -l alone or anything with -c runs as it is.
  if (!isInteractive || !isKnown) return plain('custom-launch');
  const isLogin = args.includes('-l') || args.includes('--login');

  const files = await PrivateFiles.create().catch(() => undefined);
  if (!files) return plain('setup-failed');
  try {
    await files.write(NONCE_FILE_NAME, nonce);
    // remove is an arrow function bound to its instance, so it can be handed on without its
    // object.
    const common = { nonce, marksPromptEnd: true, cleanup: files.remove };
    if (shell === 'zsh') {
      await writeZshFiles(files, env, isLogin);
      // zsh keeps its own arguments. ZDOTDIR alone leads it to the private files.
      return { ...interpreter, ...common, env: { ...env, ZDOTDIR: files.folder } };
    }
    await writeBashFiles(files, isLogin);
    // The login flag would make bash pass over the file; it does itself what a login shell does.
    return { ...common, command: interpreter.command, args: ['--rcfile', files.at('bashrc'), '-i'], env };
  } catch (error) {
    log.warn({ err: error }, 'terminal: the shell integration could not be written');
    // The plain plan's cleanup does nothing, so the folder has to go now.
    await files.remove();
    return plain('setup-failed');
  }
}

/**
 * An unset ZDOTDIR and an empty one mean different things to zsh, so a separate flag remembers
 * whether it was set.
 */
const RESTORE = `if [[ "$__qor_user_zdotdir_set" == 1 ]]; then export ZDOTDIR="$__qor_user_zdotdir"; else unset ZDOTDIR; fi`;
/**
 * Taken again after each of the user's files, since such a file may itself set ZDOTDIR, and the
 * next one must then be looked for in the new place. ${+ZDOTDIR} is 1 when the variable is set and
 * 0 when not.
 */
const CAPTURE = '__qor_user_zdotdir_set=${+ZDOTDIR}\n__qor_user_zdotdir=${ZDOTDIR-}';

// Each private file stands where zsh looks for the user's, runs that with the user's own ZDOTDIR, and takes the place back.
async function writeZshFiles(files: PrivateFiles, env: ChildEnvironment, isLogin: boolean): Promise<void> {
  const own = env['ZDOTDIR'];
  const rePoint = `export ZDOTDIR=${shellQuote(files.folder)}`;
  const loadHooks = `source ${shellQuote(files.at('hooks'))}`;
  const load = (name: string) => {
    // The shell fills in this path, not this code, so it follows the value that RESTORE has just
    // put back, or HOME when there is none.
    const file = `"\${ZDOTDIR-$HOME}/${name}"`;
    return `${RESTORE}\n[[ ! -r ${file} ]] || source ${file}\n${CAPTURE}`;
  };
  const write = (name: string, ...lines: string[]) => files.write(name, `${lines.join('\n')}\n`);
  await files.write('hooks', ZSH_RC());
  // zsh reads .zshenv before the other files, so the nonce and the two variables that RESTORE
  // needs are set up here. The user's own ZDOTDIR is written in as text, because the shell's
  // environment already holds the private folder instead.
  await write(
    '.zshenv',
    nonceLoadingLine('zsh', files.at(NONCE_FILE_NAME)),
    `__qor_user_zdotdir_set=${own === undefined ? 0 : 1}`,
    `__qor_user_zdotdir=${shellQuote(own ?? '')}`,
    load('.zshenv'),
    rePoint,
  );
  await write('.zprofile', load('.zprofile'), rePoint);
  // A login shell reads .zlogin after .zshrc, so ZDOTDIR must lead to the private folder once more
  // and the hooks wait for that file. For other shells .zshrc is the last, so the user's value is
  // restored for good and the hooks load here.
  await write('.zshrc', load('.zshrc'), ...(isLogin ? [rePoint] : [RESTORE, loadHooks]));
  await write('.zlogin', load('.zlogin'), RESTORE, loadHooks);
}

/**
 * Only the first readable one of the three profiles runs, as in bash itself. A .bashrc is then
 * read only if one of these files sources it.
 */
const BASH_LOGIN = `[[ ! -r /etc/profile ]] || source /etc/profile
for __qor_profile in "$HOME/.bash_profile" "$HOME/.bash_login" "$HOME/.profile"; do
  if [[ -r "$__qor_profile" ]]; then source "$__qor_profile"; break; fi
done
unset __qor_profile`;

async function writeBashFiles(files: PrivateFiles, isLogin: boolean): Promise<void> {
  await files.write('hooks', bashIntegrationScript());
  // The nonce is loaded before the user's files run, and the hooks after them, so that the hooks
  // find the user's prompt settings already made.
  const lines = [
    nonceLoadingLine('bash', files.at(NONCE_FILE_NAME)),
    isLogin ? BASH_LOGIN : '[[ ! -r "$HOME/.bashrc" ]] || source "$HOME/.bashrc"',
    `source ${shellQuote(files.at('hooks'))}`,
  ];
  await files.write('bashrc', `${lines.join('\n')}\n`);
}
