// The desktop shell: the application's windows over the browser that the user has.
import path from 'node:path';
import { CodedError } from '../shared/coded-error.ts';
import { Emitter } from '../shared/event.ts';
import { type BrowserEnd, type BrowserProcess, startBrowser } from './browser-process.ts';
import { Contents } from './contents.ts';
import { type DocumentServer, serveDocuments } from './document-server.ts';
import { browserCannotShowWindows, findBrowser } from './find-browser.ts';
import { interceptRequests } from './interception.ts';
import { MessageHub } from './messages.ts';
import { APP_ORIGIN, DOCUMENT_HOST, INTERNAL_HOST } from './origins.ts';
import { ClearingList, type Member, Partition } from './partitions.ts';
import { layerScript, pageScript } from './page-scripts.ts';
import { Targets } from './targets.ts';
import type { AppWindow, Messages, Off, Sender, StoragePartition, WindowOptions } from './types.ts';
import { Window } from './window.ts';

export interface ShellOptions {
  /** The folder of everything that the shell keeps: the browser's profile with all that guests store. */
  userDataPath: string;
  /** The folder of the application's pages. */
  documentsPath: string;
  name: string;
  version: string;
  /** The program file of the browser; otherwise the one that is found. */
  browser?: string;
  browserArguments?: readonly string[];
  icon?: string;
  userAgent?: string;
  /** The layer's own page scripts, compiled; from source they compile themselves. */
  scriptsPath?: string;
  exitProcess?: (code: number) => void;
}

export interface EngineEnd extends BrowserEnd {
  /** Opens the browser again, without windows. */
  restart(): Promise<void>;
}

export interface DesktopShell {
  readonly userDataPath: string;
  readonly shellVersion: string;
  readonly engineVersion: string;
  readonly messages: Messages;
  start(options?: { headless?: boolean }): Promise<void>;
  /** Answers once the page has loaded. */
  openWindow(options: WindowOptions): Promise<AppWindow>;
  /** "persist:..." is kept on disk, any other name is not. */
  partition(name: string): StoragePartition;
  windows(): AppWindow[];
  focusedWindow(): AppWindow | undefined;
  /** The browser ended although nobody asked it to. All windows are gone. */
  onEngineGone(listener: (end: EngineEnd) => void): Off;
  onQuitRequest(listener: (event: { cancel(): void }) => void): Off;
  quit(): void;
  exit(code: number): void;
  /** Ends the browser and leaves the process alone. */
  stop(): Promise<void>;
}

export function createDesktopShell(options: ShellOptions): DesktopShell {
  return new Shell(options);
}

// The first lets a page draw its own title bar. The others are asked for by guests, each of them, and reach them only when
// the application holds them itself.
const OWN_PERMISSIONS = [
  'window-management',
  'camera',
  'microphone',
  'geolocation',
  'notifications',
  'clipboard-read',
  'clipboard-write',
  'idle-detection',
];

interface Engine {
  browser: BrowserProcess;
  documents: DocumentServer;
  targets: Targets;
}

class Shell implements DesktopShell {
  readonly shellVersion: string;
  readonly messages = new MessageHub();
  readonly #options: ShellOptions;
  readonly #windows = new Set<Window>();
  readonly #partitions = new Map<string, Partition>();
  readonly #toClear: ClearingList;
  readonly #engineGone = new Emitter<EngineEnd>();
  readonly #quitRequest = new Emitter<{ cancel(): void }>();
  readonly onEngineGone = this.#engineGone.event;
  readonly onQuitRequest = this.#quitRequest.event;
  #engine: Engine | undefined;
  #engineVersion = '';
  #stopping = false;
  #opened = 0;

  constructor(options: ShellOptions) {
    this.#options = options;
    this.shellVersion = options.version;
    this.#toClear = new ClearingList(path.join(options.userDataPath, 'partitions-to-clear.json'));
  }

  get userDataPath(): string {
    return this.#options.userDataPath;
  }

  get engineVersion(): string {
    return this.#engineVersion;
  }

  async start({ headless = false }: { headless?: boolean } = {}): Promise<void> {
    if (this.#engine) throw new CodedError('already-started', 'The desktop shell runs already');
    const { userDataPath, documentsPath, name, version, icon, userAgent, browserArguments } = this.#options;
    const executable = findBrowser(this.#options.browser);
    const documents = await serveDocuments({ root: documentsPath, name, version, icon });
    const browser = startBrowser({
      executable,
      profilePath: path.join(userDataPath, 'browser'),
      headless,
      userAgent,
      extraArguments: browserArguments,
      hostRules: [`MAP ${DOCUMENT_HOST} 127.0.0.1:${documents.port}`, `MAP *.${INTERNAL_HOST} ~NOTFOUND`],
    });
    this.#stopping = false;
    const engine = { browser, documents, targets: new Targets(browser.client) };
    this.#engine = engine;
    void browser.ended.then((end) => {
      documents.close();
      if (this.#engine === engine) this.#engine = undefined;
      for (const window of this.#windows) window.contents.markDestroyed();
      if (!this.#stopping) this.#engineGone.fire({ ...end, restart: () => this.start({ headless }) });
    });
    try {
      await this.#prepare(engine);
    } catch (error) {
      this.#stopping = true; // the caller hears of it by the error below
      const { lastWords } = await browser.end();
      const reason = error instanceof CodedError && error.code === 'browser-gone' ? lastWords : String(error);
      throw browserCannotShowWindows(this.#engineVersion || executable, reason.split('\n').at(-1) ?? '');
    }
  }

  async #prepare({ browser: { client } }: Engine): Promise<void> {
    this.#engineVersion = (await client.send('Browser.getVersion')).product;
    await client.send('Target.setDiscoverTargets', { discover: true });
    await interceptRequests({ client, hub: this.messages, senderOf: (frameId) => this.#senderOf(frameId) });
    await client
      .send('PWA.install', { manifestId: `${APP_ORIGIN}/`, installUrlOrBundleUrl: `http://${DOCUMENT_HOST}/` })
      .catch((error: Error) => {
        if (!/already installed/i.test(error.message)) throw error;
      });
    await Promise.all(
      OWN_PERMISSIONS.map((name) =>
        client.send('Browser.setPermission', { permission: { name }, setting: 'granted', origin: APP_ORIGIN }),
      ),
    );
  }

  async openWindow(options: WindowOptions): Promise<AppWindow> {
    const { client, targets } = this.#running();
    const start = `${APP_ORIGIN}/blank?window=${++this.#opened}&background=${encodeURIComponent(options.background ?? '')}`;
    const scripts = Promise.all([
      layerScript('page-world', this.#options.scriptsPath),
      layerScript('bridge-host', this.#options.scriptsPath),
      options.bridge ? pageScript(options.bridge) : '',
    ]);
    await client.send('PWA.launch', { manifestId: `${APP_ORIGIN}/`, url: start });
    const { targetId } = await targets.find(({ type, url }) => type === 'page' && url === start);
    const session = await client.attach(targetId);
    const contents = new Contents({ client, session, kind: 'window' });
    const { windowId, bounds } = await client.send('Browser.getWindowForTarget', { targetId });
    const minimum = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    const guests = {
      targets,
      partition: (name: string) => this.partition(name),
      scriptsPath: this.#options.scriptsPath,
    };
    const window = new Window({ client, hub: this.messages, contents, windowId, bounds, minimum, guests });
    this.#windows.add(window);
    window.on('closed', () => void this.#windows.delete(window));
    const { width = 1243, height = 768, x, y } = options;
    await Promise.all([
      contents.start(),
      window.setBounds({ width, height, ...(x !== undefined && { x }), ...(y !== undefined && { y }) }),
    ]);
    const [pageWorld, host, bridge] = await scripts;
    await window.bridge.install(pageWorld, [host, options.bridgeSetup ?? '', bridge]);
    if (options.background) window.setBackground(options.background);
    options.prepare?.(window);
    await window.load(`${APP_ORIGIN}${options.page}`);
    return window;
  }

  partition(name: string): Partition {
    let partition = this.#partitions.get(name);
    if (!partition) {
      partition = new Partition(name, { toClear: this.#toClear, withGuest: (...work) => this.#withGuest(...work) });
      this.#partitions.set(name, partition);
    }
    return partition;
  }

  async #withGuest(name: string, work: (member: Member) => Promise<void>): Promise<boolean> {
    const [window] = this.#windows;
    if (!window) return false;
    const view = await window.createView(name);
    try {
      const member = [...this.partition(name).members].find(({ contents }) => contents === view.contents);
      if (member) await work(member);
      return member !== undefined;
    } finally {
      view.close();
    }
  }

  windows(): AppWindow[] {
    return [...this.#windows];
  }

  focusedWindow(): AppWindow | undefined {
    return this.windows().find(({ focused }) => focused);
  }

  quit(): void {
    let cancelled = false;
    this.#quitRequest.fire({ cancel: () => (cancelled = true) });
    if (!cancelled) this.exit(0);
  }

  exit(code: number): void {
    const { exitProcess = (status: number) => process.exit(status) } = this.#options;
    void this.stop().finally(() => exitProcess(code));
  }

  async stop(): Promise<void> {
    this.#stopping = true;
    await this.#engine?.browser.end();
  }

  #senderOf(frameId: string): Sender | undefined {
    for (const { contents, guests } of this.#windows) {
      for (const page of [contents, ...guests.contents()]) {
        const sender = page.senderOf(frameId);
        if (sender) return sender;
      }
    }
    return undefined;
  }

  #running() {
    if (!this.#engine) throw new CodedError('not-started', 'The desktop shell is not running');
    return { client: this.#engine.browser.client, targets: this.#engine.targets };
  }
}
