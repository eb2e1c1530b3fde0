// The desktop shell: the application's windows over the browser that the user has.
import path from 'node:path';
import { CodedError } from '../shared/coded-error.ts';
import { t } from '../i18n/translate.ts';
import { Emitter } from '../shared/event.ts';
import { parseAccelerator } from '../shared/shortcuts/accelerator.ts';
import { shortcutPlatform } from '../shared/shortcuts.ts';
import type { BrowserEnd } from './browser-process.ts';
import { Contents } from './contents.ts';
import { type Engine, type EngineOptions, startEngine } from './engine.ts';
import type { NotificationText } from './link-messages.ts';
import { MessageHub } from './messages.ts';
import { createSystemOpener, type SystemOpener } from './open-externally.ts';
import { APP_ORIGIN } from './origins.ts';
import { layerScript, pageScript } from './page-scripts.ts';
import { openPanel } from './panel.ts';
import { ClearingList, type Member, Partition } from './partitions.ts';
import { ClockPowerMonitor, type PowerMonitor } from './power-monitor.ts';
import { startAgainAfterExit } from './relaunch.ts';
import type { TargetInfo } from './targets.ts';
import type {
  AppPanel,
  AppWindow,
  Messages,
  Off,
  PanelOptions,
  Rect,
  SchemeHandler,
  SchemeName,
  Sender,
  StoragePartition,
  WindowOptions,
} from './types.ts';
import { Window } from './window.ts';

export interface ShellOptions extends EngineOptions {
  /** The layer's own page scripts, compiled; from source they compile themselves. */
  scriptsPath?: string;
  /** How this program is started anew; as it was started when absent. */
  command?: readonly string[];
  /**
   * Takes the place of `process.exit` as the last step of `exit`.
   */
  exitProcess?: (code: number) => void;
}

export interface StartOptions {
  headless?: boolean;
  /** The browser runs, and needs a while to be ready: the time for other work. */
  onSpawned?: () => void;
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
  readonly power: PowerMonitor;
  readonly system: SystemOpener;
  /** Answers once windows can open. */
  start(options?: StartOptions): Promise<void>;
  /** Answers once the page has loaded. */
  openWindow(options: WindowOptions): Promise<AppWindow>;
  /** Needs an open window, and closes with it. */
  openPanel(options: PanelOptions): Promise<AppPanel>;
  /** Tells the user, in a window of its own when none is open. */
  showError(title: string, detail: string): Promise<void>;
  windows(): AppWindow[];
  focusedWindow(): AppWindow | undefined;
  /** "persist:..." is kept on disk, any other name is not. */
  partition(name: string): StoragePartition;
  handleScheme(name: SchemeName, handler: SchemeHandler): void;
  /**
   * These keys come from every window as its event "accelerator". Its page sees before it only those without Control, Alt or
   * Command, a guest sees them all, and the browser none.
   */
  setAccelerators(accelerators: readonly string[]): void;
  /** Fails when no window is open: the system shows notifications of pages alone. */
  notify(notification: NotificationText): Promise<'clicked' | 'closed'>;
  copyText(text: string): Promise<void>;
  copyImage(png: Uint8Array): Promise<void>;
  workArea(): Promise<Rect>;
  /** Windows close with their browser too, a moment before its end is told. */
  isBrowserAlive(): Promise<boolean>;
  /** The browser ended although nobody asked it to. All windows are gone. */
  onEngineGone(listener: (end: EngineEnd) => void): Off;
  /**
   * Only a `cancel` called before the event has finished firing counts: `quit` decides right after
   * it.
   */
  onQuitRequest(listener: (event: { cancel(): void }) => void): Off;
  quit(): void;
  /**
   * Unlike `quit`, asks no listener first.
   */
  exit(code: number): void;
  /** Quits, and starts anew once this process has ended. */
  relaunch(): void;
  /** Ends the browser and leaves the process alone. */
  stop(): Promise<void>;
}

export function createDesktopShell(options: ShellOptions): DesktopShell {
  return new Shell(options);
}

/**
 * Holds at most one engine. `#start` is set while it starts and `#engine` while it runs; whatever
 * needs the browser goes through `#running` or `#anyWindow`, which throw when there is none.
 */
class Shell implements DesktopShell {
  readonly messages = new MessageHub();
  readonly power = new ClockPowerMonitor();
  readonly system = createSystemOpener();
  readonly #options: ShellOptions;
  readonly #windows = new Set<Window>();
  readonly #partitions = new Map<string, Partition>();
  readonly #schemes = new Map<SchemeName, SchemeHandler>();
  readonly #toClear: ClearingList;
  readonly #engineGone = new Emitter<EngineEnd>();
  readonly #quitRequest = new Emitter<{ cancel(): void }>();
  readonly onEngineGone = this.#engineGone.event;
  readonly onQuitRequest = this.#quitRequest.event;
  #engine: Engine | undefined;
  /**
   * Lets `stop` break off a start under way and wait for its outcome. `settled` never rejects,
   * since the caller of `start` gets the error.
   */
  #start: { readonly stopping: AbortController; readonly settled: Promise<unknown> } | undefined;
  /**
   * Tells an end that was asked for from one that was not: only the latter fires `onEngineGone`.
   */
  #stopping = false;
  #relaunching = false;
  /**
   * Numbers the windows, so that each start address occurs once.
   */
  #opened = 0;
  /**
   * From the parsed keys to the accelerator as the caller wrote it.
   */
  #accelerators: Record<string, string> = {};

  constructor(options: ShellOptions) {
    this.#options = options;
    this.#toClear = new ClearingList(path.join(options.userDataPath, 'partitions-to-clear.json'));
  }

  get userDataPath(): string {
    return this.#options.userDataPath;
  }
  get shellVersion(): string {
    return this.#options.version;
  }
  get engineVersion(): string {
    // Drops all up to the first digit: "Name/12.3.4" becomes "12.3.4". Empty while no engine runs.
    return this.#engine?.version.replace(/^\D*/, '') ?? ''; // without the product's name
  }

  async start(options: StartOptions = {}): Promise<void> {
    if (this.#engine || this.#start) throw new CodedError('already-started', 'The desktop shell runs already');
    const stopping = new AbortController();
    const started = this.#startEngine(options, stopping.signal);
    this.#start = { stopping, settled: started.catch(() => {}) };
    try {
      await started;
    } finally {
      // Cleared after a failure too, so that another start may be tried.
      this.#start = undefined;
    }
  }

  async #startEngine({ headless = false, onSpawned }: StartOptions, signal: AbortSignal): Promise<void> {
    // Left set by an earlier `stop`, it would hide an unexpected end of the new browser.
    this.#stopping = false;
    const engine = await startEngine(this.#options, {
      headless,
      onSpawned,
      signal,
      hub: this.messages,
      schemes: this.#schemes,
      senderOf: (frameId) => this.#senderOf(frameId),
      // A download of a guest is judged by the partition that has the guest as a member. Without
      // such a partition it is refused.
      admitsDownload: (download) => {
        const { contents } = download;
        if (!contents || contents.kind === 'window') return true; // one of our own pages saves something
        const partition = [...this.#partitions.values()].find(({ members }) =>
          [...members].some((member) => member.contents === contents),
        );
        return partition?.admits(download) ?? false;
      },
    });
    this.#engine = engine;
    engine.targets.onChanged((target) => this.#refuseForeignPage(engine, target));
    // The engine is forgotten before listeners are told, since `restart` calls `start`, which
    // refuses while an engine is set. It keeps the `headless` choice, but does not call
    // `onSpawned` again.
    void engine.ended.then((end) => {
      this.#engine = undefined;
      for (const window of this.#windows) window.contents.markDestroyed();
      if (!this.#stopping) this.#engineGone.fire({ ...end, restart: () => this.start({ headless }) });
    });
  }

  /**
   * Opens a blank page first, attaches to it, installs the bridge and only then loads the real
   * page, so that the bridge is there before the page's own code runs.
   */
  async openWindow(options: WindowOptions): Promise<AppWindow> {
    const { client, targets } = this.#running();
    const background = encodeURIComponent(options.background ?? '');
    // The number makes the address unique, and by it the new window's target is recognised below.
    // The third window opened has "window=3", whether or not the first two are still open.
    const start = `${APP_ORIGIN}/blank?window=${++this.#opened}&background=${background}`;
    // Begun now and awaited further down, so that the scripts are read while the browser opens the
    // window.
    const scripts = this.#scripts(options);
    await client.send('PWA.launch', { manifestId: `${APP_ORIGIN}/`, url: start });
    const { targetId } = await targets.find(({ url }) => url === start);
    const session = await client.attach(targetId);
    const contents = new Contents({ client, session, kind: 'window' });
    const { windowId, bounds } = await client.send('Browser.getWindowForTarget', { targetId });
    const window = new Window({
      client,
      hub: this.messages,
      contents,
      windowId,
      bounds,
      minimum: { width: options.minWidth ?? 0, height: options.minHeight ?? 0 },
      guests: {
        targets,
        partition: (name) => this.partition(name),
        scriptsPath: this.#options.scriptsPath,
        userAgent: this.#options.guestUserAgent?.(this.engineVersion),
      },
      // A function, because `setAccelerators` replaces the whole record: a reference taken now
      // would go stale.
      accelerators: () => this.#accelerators,
      onLocked: (locked) => this.power.setLocked(locked),
    });
    // Known from here on, before its page loads, so that `#senderOf` can already find the frames
    // of the window.
    this.#windows.add(window);
    window.on('closed', () => void this.#windows.delete(window));
    const { width = 1243, height = 768, x, y } = options;
    // An absent x or y is left out altogether rather than passed as undefined, while 0 is kept.
    const place = { width, height, ...(x !== undefined && { x }), ...(y !== undefined && { y }) };
    const { pageWorld, bridge } = await scripts;
    // Moves the window while its page is prepared. The empty catch only keeps an early failure
    // from counting as unhandled; the await at the end still throws it.
    const placed = window.setBounds(place);
    placed.catch(() => {}); // told below
    await Promise.all([contents.start(), window.bridge.install(pageWorld, bridge)]);
    if (options.background) window.setBackground(options.background);
    // Runs with the bridge in place and before the page loads, so whatever it registers is ready
    // for the page's first message.
    options.prepare?.(window);
    // A function is asked for its page only after `prepare` has run. The result is appended to the
    // origin as it is, so it must begin with a slash.
    const page = typeof options.page === 'string' ? options.page : await options.page();
    await Promise.all([contents.load(`${APP_ORIGIN}${page}`), placed]);
    return window;
  }

  async openPanel(options: PanelOptions): Promise<AppPanel> {
    const { client, targets } = this.#running();
    const opener = this.#anyWindow();
    return openPanel(options, { client, targets, hub: this.messages, opener, ...(await this.#scripts(options)) });
  }

  async showError(title: string, detail: string): Promise<void> {
    // The oldest open window, or undefined when there is none. Only a window opened here for the
    // message is destroyed afterwards.
    const [open] = this.#windows;
    const window = open ?? (await this.openWindow({ page: '/blank', width: 560, height: 320 }));
    await window.dialogs.showMessage({ title, detail, buttons: [t('desktopShell.ok')] });
    if (!open) window.destroy();
  }

  async #scripts({ bridge, bridgeSetup = '' }: Pick<WindowOptions, 'bridge' | 'bridgeSetup'>) {
    const { scriptsPath } = this.#options;
    const [pageWorld, host, own] = await Promise.all([
      layerScript('page-world', scriptsPath),
      layerScript('bridge-host', scriptsPath),
      bridge ? pageScript(bridge) : '',
    ]);
    // The order counts: the host script comes first, then the setup, then the caller's own bridge,
    // which is empty when none was given.
    return { pageWorld, bridge: [host, bridgeSetup, own] };
  }

  windows(): AppWindow[] {
    return [...this.#windows];
  }

  focusedWindow(): AppWindow | undefined {
    return this.windows().find(({ focused }) => focused);
  }

  /**
   * Makes a partition at its first use and gives the same object for that name from then on, so
   * its members are found wherever it is asked for.
   */
  partition(name: string): Partition {
    let partition = this.#partitions.get(name);
    if (!partition) {
      partition = new Partition(name, { toClear: this.#toClear, withGuest: (...work) => this.#withGuest(...work) });
      this.#partitions.set(name, partition);
    }
    return partition;
  }

  handleScheme(name: SchemeName, handler: SchemeHandler): void {
    this.#schemes.set(name, handler);
  }

  setAccelerators(accelerators: readonly string[]): void {
    const platform = shortcutPlatform(process.platform === 'darwin');
    // Replaces the former list instead of adding to it. Accelerators that cannot be parsed are
    // skipped, and of two with the same keys the later one wins.
    this.#accelerators = {};
    for (const accelerator of accelerators) {
      const keys = parseAccelerator(accelerator, platform);
      if (keys) this.#accelerators[keys] = accelerator;
    }
    for (const window of this.#windows) window.sendAccelerators();
  }

  /**
   * These four are async so that a missing window rejects the promise instead of throwing at the
   * caller.
   */
  notify = async (notification: NotificationText) => this.#anyWindow().bridge.order('notify', notification);
  copyText = async (text: string) => this.#anyWindow().bridge.order('copyText', text);
  /**
   * The copy turns a Buffer, which is a subclass, into a plain Uint8Array with bytes of its own.
   */
  copyImage = async (png: Uint8Array) => this.#anyWindow().bridge.order('copyImage', new Uint8Array(png));
  workArea = async () => this.#anyWindow().bridge.order('workArea');

  async isBrowserAlive(): Promise<boolean> {
    const answer = this.#engine?.client.send('Browser.getVersion');
    // False both when no engine runs and when the command fails, as it does once the pipe has
    // closed.
    return (await answer?.catch(() => undefined)) !== undefined;
  }

  quit(): void {
    let cancelled = false;
    this.#quitRequest.fire({ cancel: () => (cancelled = true) });
    // An exit code that the process has already set is kept; otherwise it is 0.
    if (!cancelled) this.exit(Number(process.exitCode ?? 0));
  }

  exit(code: number): void {
    // Started as `node --flag app.js a`, this gives the program, "--flag", the script and "a".
    // `execArgv` is needed because `argv` leaves out the flags of Node itself.
    const { command = [process.execPath, ...process.execArgv, ...process.argv.slice(1)] } = this.#options;
    const { exitProcess = (status: number) => process.exit(status) } = this.#options;
    // Goes on even when stopping fails. The helper for the new start has to be spawned before
    // `exitProcess`, after which nothing more runs.
    void this.stop().finally(() => {
      if (this.#relaunching) startAgainAfterExit(command);
      exitProcess(code);
    });
  }

  relaunch(): void {
    this.#relaunching = true;
    this.quit();
  }

  async stop(): Promise<void> {
    // The order matters. The flag comes first, so that the end is not reported as unexpected. A
    // start under way is then aborted and awaited, because it may still have succeeded and set
    // `#engine`, which is ended last.
    this.#stopping = true;
    this.#start?.stopping.abort(new CodedError('not-started', 'The desktop shell was stopped while it started'));
    await this.#start?.settled;
    await this.#engine?.end();
  }

  // A page of ours that found its way to a foreign address opens a browser window, where nothing of ours holds.
  #refuseForeignPage({ client }: Engine, { type, url, targetId, openerId }: TargetInfo): void {
    // `onChanged` tells of every target; only pages at http or https addresses are refused here.
    if (type !== 'page' || !/^https?:/.test(url)) return;
    void client.send('Target.closeTarget', { targetId }).catch(() => {}); // closed already
    const opener = [...this.#windows].find(({ contents }) => contents.session.targetId === openerId);
    // The address is not lost: the window that opened the page gets it as "open-requested", or the
    // oldest window when the opener is none of ours. Without a window it is dropped.
    (opener ?? [...this.#windows][0])?.contents.events.fire('open-requested', { url });
  }

  /**
   * Lends a partition a guest for one piece of work, in a view that is closed again even when the
   * work fails. False means that the work did not run, for want of a window or of a member for the
   * view.
   */
  async #withGuest(name: string, work: (member: Member) => Promise<unknown>): Promise<boolean> {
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

  /**
   * Maps a frame to the page that it belongs to, windows and their guests alike. Undefined means
   * that none of them knows the frame.
   */
  #senderOf(frameId: string): Sender | undefined {
    for (const page of this.#pages()) {
      const sender = page.senderOf(frameId);
      if (sender) return sender;
    }
    return undefined;
  }

  #pages(): Contents[] {
    return [...this.#windows].flatMap(({ contents, guests }) => [contents, ...guests.contents()]);
  }

  /**
   * The focused window if there is one, else the oldest.
   */
  #anyWindow(): Window {
    const windows = [...this.#windows];
    const window = windows.find(({ focused }) => focused) ?? windows[0];
    if (!window) throw new CodedError('no-window', 'No window is open');
    return window;
  }

  #running(): Engine {
    if (!this.#engine) throw new CodedError('not-started', 'The desktop shell is not running');
    return this.#engine;
  }
}
