// One browser process holds all windows and guests. It is driven through two pipes and ends when they close, so it never
// outlives the application, however that ends.
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { guardBrowser } from './browser-guard.ts';
import { INTERNAL_HOST } from './origins.ts';
import { ProtocolClient } from './protocol.ts';

export interface BrowserOptions {
  executable: string;
  profilePath: string;
  headless: boolean;
  hostRules: string[];
  extraArguments?: readonly string[];
  theme?: 'system' | 'dark' | 'light';
}

export interface BrowserEnd {
  exitCode: number | null;
  signal: NodeJS.Signals | null;
  /** The last lines that it wrote: they name a missing library or display. */
  lastWords: string;
}

export interface BrowserProcess {
  readonly pid: number | undefined;
  readonly client: ProtocolClient;
  readonly ended: Promise<BrowserEnd>;
  /** Asks it to end, and makes it when it does not listen. */
  end(): Promise<BrowserEnd>;
}

const FEATURES = [
  'IsolatedWebApps',
  'IsolatedWebAppDevMode',
  'ControlledFrame',
  'DesktopPWAsAdditionalWindowingControls',
  'DesktopPWAsAdditionalWindowingControlsOnMove',
  'UnframedIwa',
];

/** Errands that the browser runs for its maker, whatever its other arguments say: hints, time, updates, its own account. */
const NO_ERRANDS = [
  '--disable-features=OptimizationHints,OptimizationHintsFetching,OptimizationGuideModelDownloading,NetworkTimeServiceQuerying',
  `--component-updater=url-source=https://none.${INTERNAL_HOST}/`,
  `--gaia-url=https://none.${INTERNAL_HOST}`, // pages sign in at the real one all the same
];

export function startBrowser(options: BrowserOptions): BrowserProcess {
  mkdirSync(options.profilePath, { recursive: true, mode: 0o700 });
  const child = spawn(options.executable, browserArguments(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32', // Ctrl+C in a terminal reaches the application alone, which ends in order
    env: { ...process.env, ...ownDesktopSettings(options) },
  });
  const client = new ProtocolClient(child.stdio[4] as Readable, child.stdio[3] as Writable);
  const guard = child.pid !== undefined && process.platform !== 'win32' ? guardBrowser(child.pid) : undefined;
  const ended = endOf(child, client).finally(() => guard?.[Symbol.dispose]());
  return {
    pid: child.pid,
    client,
    ended,
    async end() {
      client.send('Browser.close').catch(() => {}); // it may end before it answers
      const timer = setTimeout(() => killGroup(child), 5000);
      return ended.finally(() => clearTimeout(timer));
    },
  };
}

function browserArguments(options: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profilePath}`,
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-sync',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-quic',
    ...NO_ERRANDS,
    `--enable-features=${FEATURES.join(',')}`,
    `--host-resolver-rules=${options.hostRules.join(',')}`,
    ...(options.headless ? ['--headless=new'] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), // root, as in containers, cannot have its sandbox
    ...(options.extraArguments ?? []),
  ];
}

function endOf(child: ChildProcess, client: ProtocolClient): Promise<BrowserEnd> {
  let lastWords = '';
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    lastWords = (lastWords + text).slice(-2000);
  });
  return new Promise((resolve) => {
    const finish = (exitCode: number | null, signal: NodeJS.Signals | null) => {
      client.close();
      killGroup(child); // a crashed browser can leave helpers behind
      resolve({ exitCode, signal, lastWords: lastWords.trim() });
    };
    child.once('error', (error) => {
      lastWords = error.message;
      finish(null, null);
    });
    child.once('exit', finish);
  });
}

function killGroup(child: ChildProcess): void {
  if (child.pid === undefined) return;
  try {
    if (process.platform === 'win32') child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch {
    // nobody is left
  }
}

// On Linux the browser draws the desktop's window buttons even over a page that has its own, and a new window is white
// until its page has painted, unless the desktop is dark. It takes both from the GTK settings, so it gets the user's
// configuration folder with these lines changed.
function ownDesktopSettings({ profilePath, theme = 'system' }: BrowserOptions): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  const real = process.env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
  const own = path.join(profilePath, 'desktop-config');
  const gtk = path.join(own, 'gtk-3.0');
  rmSync(own, { recursive: true, force: true });
  mkdirSync(gtk, { recursive: true });
  linkEntries(real, own, 'gtk-3.0');
  linkEntries(path.join(real, 'gtk-3.0'), gtk, 'settings.ini');
  const changed = {
    'gtk-decoration-layout': ':',
    ...(theme !== 'system' && { 'gtk-application-prefer-dark-theme': theme === 'dark' ? '1' : '0' }),
  };
  let lines = ['[Settings]'];
  try {
    lines = readFileSync(path.join(real, 'gtk-3.0/settings.ini'), 'utf8').trimEnd().split('\n');
  } catch {
    // the user has none
  }
  const kept = lines.filter((line) => !Object.keys(changed).some((name) => line.startsWith(name)));
  const added = Object.entries(changed).map(([name, value]) => `${name}=${value}`);
  writeFileSync(path.join(gtk, 'settings.ini'), `${[...kept, ...added].join('\n')}\n`);
  return { XDG_CONFIG_HOME: own };
}

function linkEntries(from: string, to: string, except: string): void {
  let names: string[] = [];
  try {
    names = readdirSync(from);
  } catch {
    return; // nothing to link
  }
  for (const name of names) if (name !== except) symlinkSync(path.join(from, name), path.join(to, name));
}
