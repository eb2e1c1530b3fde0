// Every window is a page of a browser that the user has. This finds it, or says what to install.
import { execFileSync } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import { CodedError } from '../shared/coded-error.ts';

/**
 * Settles on one browser program to start, or fails with an error that tells the user what to
 * install. A program named by the caller or by the environment is the only one considered.
 * Otherwise candidates yields likely paths for the platform, and the first that can be run wins.
 * What is known of the machine comes in through a BrowserSearch, so the same search can be run for
 * a platform and environment other than the current ones.
 */
const WHAT_TO_INSTALL =
  'Install Chromium, Google Chrome or Microsoft Edge, or set QOR_BROWSER to the program file of one of them.';

export interface BrowserSearch {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  canRun: (file: string) => boolean;
  /** The program that Windows has registered under a name such as "chrome.exe". */
  registeredProgram: (name: string) => string | undefined;
}

export function findBrowser(chosen?: string, search: BrowserSearch = thisMachine): string {
  // An empty string counts as not given, so an empty QOR_BROWSER leads on to the search. A named
  // program that cannot be run is an error and never gives way to another browser.
  const named = chosen || search.env.QOR_BROWSER;
  if (named) {
    if (search.canRun(named)) return named;
    throw new CodedError('browser-not-found', `The browser "${named}" cannot be run. ${WHAT_TO_INSTALL}`);
  }
  // The generator is lazy: on Windows the registry is asked about Edge only after no Chrome
  // candidate could be run.
  for (const file of candidates(search)) if (search.canRun(file)) return file;
  throw new CodedError('browser-not-found', `No browser was found that can show the windows. ${WHAT_TO_INSTALL}`);
}

export function browserCannotShowWindows(version: string, reason: string): CodedError {
  return new CodedError(
    'browser-unsuitable',
    `The browser ${version} cannot show the windows (${reason}). ${WHAT_TO_INSTALL}`,
  );
}

function* candidates({ platform, env, registeredProgram }: BrowserSearch): Generator<string> {
  if (platform === 'darwin') {
    for (const name of ['Chromium', 'Google Chrome', 'Microsoft Edge'])
      for (const root of ['/', env.HOME ?? '/'])
        yield path.posix.join(root, `Applications/${name}.app/Contents/MacOS/${name}`);
  } else if (platform === 'win32') {
    for (const [program, folder] of [
      ['chrome.exe', 'Google\\Chrome\\Application'],
      ['msedge.exe', 'Microsoft\\Edge\\Application'],
      ['chrome.exe', 'Chromium\\Application'],
    ] as const) {
      const registered = registeredProgram(program);
      if (registered) yield registered;
      for (const root of [env.ProgramFiles, env['ProgramFiles(x86)'], env.LOCALAPPDATA])
        if (root) yield path.win32.join(root, folder, program);
    }
  } else {
    const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'];
    // The name counts before the folder: with a PATH of "/usr/bin:/opt/bin", /opt/bin/chromium is
    // tried before /usr/bin/google-chrome. Empty and relative entries are skipped.
    for (const name of names)
      for (const folder of (env.PATH ?? '').split(':')) if (path.isAbsolute(folder)) yield path.join(folder, name);
  }
}

const thisMachine: BrowserSearch = {
  platform: process.platform,
  env: process.env,
  canRun(file) {
    try {
      accessSync(file, constants.X_OK);
      return true;
    } catch {
      return false;
    }
  },
  registeredProgram(name) {
    const reg = path.win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'reg.exe');
    // The user's own registration goes before that of the whole machine.
    for (const hive of ['HKCU', 'HKLM']) {
      try {
        const key = `${hive}\\Software\\Microsoft\\Windows\\CurrentVersion\\App Paths\\${name}`;
        const answer = execFileSync(reg, ['query', key, '/ve'], {
          encoding: 'utf8',
          stdio: ['ignore', 'pipe', 'ignore'],
        });
        // A path may hold spaces, so everything up to the end of the line is taken, less trailing
        // white space such as a carriage return.
        const found = /REG_SZ\s+(.+?)\s*$/m.exec(answer)?.[1];
        if (found) return found;
      } catch {
        // not registered in this hive
      }
    }
    return undefined;
  },
};
