// What the system starts by itself, and what it hands `qor:` links to. Written by hand: no library of the desktop is needed.
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { type RunCommand, runCommand, windowsProgram } from './system-commands.ts';

/**
 * Keeps the per-user record that makes the system start the program at login: a Run value in the
 * registry on Windows, a launch agent on macOS, an autostart desktop entry elsewhere.
 * `createDesktopEntries` settles platform, folders and command once, and the methods it returns
 * share them. Nothing is remembered between calls, so the state is read from the system again each
 * time. The helpers at the end quote the command line in the way that each format demands.
 */
export interface LoginItemState {
  openAtLogin: boolean;
  /** On macOS: this very process was started so. */
  wasOpenedAtLogin?: boolean;
  /** On Windows: with which arguments it is started. */
  launchItems?: { args: string[] }[];
}

export interface DesktopEntryNeeds {
  /** The program with its fixed arguments. */
  command: readonly [program: string, ...args: string[]];
  platform?: NodeJS.Platform;
  home?: string;
  env?: NodeJS.ProcessEnv;
  run?: RunCommand;
}

const LAUNCH_AGENT = 'app.qor';
const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

export function createDesktopEntries(needs: DesktopEntryNeeds) {
  // Whatever is left out comes from the running process, so a caller can aim the same code at
  // another home, environment or platform.
  const { command, platform = process.platform, home = homedir(), env = process.env, run = runCommand } = needs;
  // With `||` rather than `??`, a variable that is set but empty falls back to the home folder
  // too.
  const config = env.XDG_CONFIG_HOME || path.join(home, '.config');
  const data = env.XDG_DATA_HOME || path.join(home, '.local/share');
  const reg = (...args: string[]) => run(windowsProgram('System32', 'reg.exe'), args);
  const loginFile =
    platform === 'darwin'
      ? path.join(home, `Library/LaunchAgents/${LAUNCH_AGENT}.plist`)
      : path.join(config, 'autostart/qor.desktop');

  return {
    async setLoginItem({ openAtLogin, args = [] }: { openAtLogin: boolean; args?: readonly string[] }): Promise<void> {
      const line = [...command, ...args];
      if (platform === 'win32') {
        // `/f` overwrites an existing value without asking; otherwise `reg` would wait for a
        // confirmation. Calling this twice therefore just replaces the line.
        if (openAtLogin) await reg('add', RUN_KEY, '/v', 'Qor', '/t', 'REG_SZ', '/d', windowsLine(line), '/f');
        else await reg('delete', RUN_KEY, '/v', 'Qor', '/f').catch(() => {}); // there is none
      } else if (openAtLogin) {
        await write(loginFile, platform === 'darwin' ? launchAgent(line) : desktopEntry(line));
      } else await rm(loginFile, { force: true });
    },

    async getLoginItem(): Promise<LoginItemState> {
      if (platform !== 'win32') {
        // Being readable is the whole test. The content is not compared, so an entry written
        // earlier for another command also counts.
        const openAtLogin = await readFile(loginFile).then(
          () => true,
          () => false,
        );
        return {
          openAtLogin,
          ...(platform === 'darwin' && { wasOpenedAtLogin: env.XPC_SERVICE_NAME === LAUNCH_AGENT }),
        };
      }
      // `reg` fails when the value does not exist. The empty answer then matches nothing below,
      // which reads as "not started at login".
      const answer = await reg('query', RUN_KEY, '/v', 'Qor').catch(() => '');
      const line = /REG_SZ\s+(.+?)\s*$/m.exec(answer)?.[1];
      // Splits at spaces outside of quotation marks and drops the program with its fixed
      // arguments. With a `command` of two parts, a stored line of three parts leaves one entry in
      // `args`.
      const args = line?.match(/"[^"]*"|\S+/g)?.slice(command.length) ?? [];
      return { openAtLogin: line !== undefined, launchItems: line === undefined ? [] : [{ args }] };
    },

    /** Makes this program the one that `qor:` links go to. */
    async registerLinkScheme(): Promise<void> {
      if (platform === 'win32') {
        const key = 'HKCU\\Software\\Classes\\qor';
        await reg('add', key, '/ve', '/d', 'URL:Qor', '/f');
        // Windows takes a class for a link scheme when a value of this name exists, whatever its
        // data.
        await reg('add', key, '/v', 'URL Protocol', '/d', '', '/f');
        // Windows puts the link in place of `%1`, as the last argument after the fixed ones.
        await reg('add', `${key}\\shell\\open\\command`, '/ve', '/d', `${windowsLine(command)} "%1"`, '/f');
      } else if (platform !== 'darwin') {
        // The entry has to exist before `xdg-mime` names it as the default, hence this order.
        await write(path.join(data, 'applications/qor-links.desktop'), desktopEntry(command, '%u'));
        await run('xdg-mime', ['default', 'qor-links.desktop', 'x-scheme-handler/qor']);
      } // on macOS the bundle's own description says it
    },
  };
}

async function write(file: string, text: string): Promise<void> {
  // The autostart or agents folder may not exist yet on a fresh account; with `recursive`, one
  // that exists is no error.
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, text);
}

const windowsLine = (line: readonly string[]) => line.map((part) => `"${part}"`).join(' ');

function desktopEntry(line: readonly string[], field = ''): string {
  // Two layers: the value of a key doubles each backslash, and a quoted argument escapes four characters with one.
  const quoted = line.map((part) => `"${part.replace(/["`$\\]/g, '\\$&').replace(/%/g, '%%')}"`);
  // The field code stays outside of the quotes, where it is expanded. `trim` takes away the space
  // left when there is none. A `$` in an argument is `\$` after the quoting and `\\$` in the file.
  const exec = [...quoted, field].join(' ').trim().replaceAll('\\', '\\\\');
  // Only the entry for links passes a field code, so the same argument decides whether the scheme
  // is declared and the entry hidden from menus.
  const scheme = field ? 'MimeType=x-scheme-handler/qor;\nNoDisplay=true\n' : '';
  return `[Desktop Entry]\nType=Application\nName=Qor\nExec=${exec}\nTerminal=false\n${scheme}`;
}

function launchAgent(line: readonly string[]): string {
  // Numeric references keep the XML well formed: `&` becomes `&#38;`. One pass over the text means
  // that no reference is escaped twice.
  const escaped = (text: string) => text.replace(/[&<>]/g, (mark) => `&#${mark.charCodeAt(0)};`);
  const args = line.map((part) => `<string>${escaped(part)}</string>`).join('');
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict>
<key>Label</key><string>${LAUNCH_AGENT}</string>
<key>ProgramArguments</key><array>${args}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
}
