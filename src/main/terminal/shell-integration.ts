// The start-up files of an agent's shell, in the private home that it gets. With them it reports its prompts and commands.
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { bashIntegrationScript } from './bash-integration.ts';
import { fishIntegrationScript } from './fish-integration.ts';
import { NONCE_FILE_NAME, PREAMBLE } from './integration-parts.ts';
import { ZSH_RC } from './zsh-integration.ts';

export { NONCE_FILE_NAME, nonceLoadingLine } from './integration-parts.ts';
export { ZSH_RC };

/** Asks the shell which line it is being given: Ctrl-X Ctrl-V. */
export const EDIT_LINE_KEYS = '\x18\x16';

export type IntegratedShell = 'zsh' | 'bash' | 'fish';

/**
 * What the start of the shell needs besides the files. A null shell means that it runs without
 * reports of its prompts and commands.
 */
export interface ShellIntegration {
  readonly shell: IntegratedShell | null;
  readonly env: Readonly<Record<string, string>>;
}

/**
 * The mode takes effect when the file is created; one that exists already keeps its own.
 */
const writePrivate = (path: string, text: string) => writeFile(path, text, { mode: 0o600 });

/**
 * Goes by the last part of the path: "/usr/bin/zsh" gives "zsh", while "/bin/sh" gives null.
 */
export function integratedShellOf(command: string): IntegratedShell | null {
  const name = basename(command);
  return name === 'zsh' || name === 'bash' || name === 'fish' ? name : null;
}

export async function writeShellIntegrationFiles(
  home: string,
  command: string,
  { nonce, sandboxEnv }: { nonce: string; sandboxEnv: Readonly<Record<string, string | undefined>> },
): Promise<ShellIntegration> {
  // Checked before anything is written, so a refused nonce leaves no files behind.
  if (!/^[\da-f]{16,}$/.test(nonce)) {
    throw new Error('shell integration nonce must be at least 16 lowercase hex characters');
  }
  const shell = integratedShellOf(command);
  const nonceFile = join(home, NONCE_FILE_NAME);
  switch (shell) {
    case 'zsh':
      // zsh reads this file before the global zshrc, which on some systems would otherwise run
      // compinit by itself.
      await writePrivate(join(home, '.zshenv'), `${PREAMBLE}\nskip_global_compinit=1\n`);
      await writePrivate(join(home, '.zshrc'), ZSH_RC(nonceFile));
      break;
    case 'bash':
      await writePrivate(join(home, '.bash_profile'), bashIntegrationScript(nonceFile));
      break;
    case 'fish': {
      // fish looks for conf.d below this folder and not directly in the home, so the script has to
      // go where the sandboxed shell will look.
      const config = sandboxEnv['XDG_CONFIG_HOME'];
      if (!config) throw new Error('fish shell integration needs XDG_CONFIG_HOME in the sandbox environment');
      const folder = join(config, 'fish', 'conf.d');
      await mkdir(folder, { recursive: true, mode: 0o700 });
      await writePrivate(join(folder, 'qor-shell-integration.fish'), fishIntegrationScript(nonceFile));
      break;
    }
    case null:
      // Leaves before the nonce is written, as no script would read it.
      return { shell, env: {} };
  }
  await writePrivate(nonceFile, nonce);
  // zsh is pointed to the folder of its files by ZDOTDIR. The other two find theirs through the
  // home or the configuration folder.
  return { shell, env: shell === 'zsh' ? { ZDOTDIR: home } : {} };
}
