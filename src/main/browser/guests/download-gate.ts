import type { Download, PageContents } from '../../../desktop/types.ts';
import { browserWorkspaceUrl } from '../../../shared/browser-workspace.ts';
import { createLogger, type Logger } from '../../logging/logger.ts';

const WINDOW_MS = 60_000;
const MAX_PROMPTS = 10;

interface GateOptions {
  now?: () => number;
  log?: Pick<Logger, 'warn'>;
}

/** Each download opens a dialog over the user's work. No page may open two at once, and no site one after the other. */
export class BrowserDownloadGate {
  readonly #now: () => number;
  readonly #log: Pick<Logger, 'warn'>;
  readonly #asking = new Set<number>();
  readonly #prompts = new Map<string, number[]>();

  constructor({ now = Date.now, log = createLogger('browser') }: GateOptions = {}) {
    this.#now = now;
    this.#log = log;
  }

  /** A download that may not go on has been cancelled. */
  admits(download: Download, page: PageContents): boolean {
    const origin = originOf(page.url());
    const refuse = (message: string) => {
      download.cancel();
      this.#log.warn({ origin, from: originOf(download.url) }, message); // the rest of the address may be a secret
      return false;
    };
    if (this.#asking.has(page.id)) return refuse('side browser download cancelled: a Save dialog is already open');
    const now = this.#now();
    const recent = (this.#prompts.get(origin) ?? []).filter((at) => now - at < WINDOW_MS);
    this.#prompts.set(origin, recent);
    if (recent.length >= MAX_PROMPTS)
      return refuse('side browser download cancelled: too many download prompts from this origin');
    recent.push(now);
    this.#asking.add(page.id);
    download.on('progress', ({ state }) => {
      if (state !== 'inProgress') this.dialogClosed(page.id);
    });
    return true;
  }

  /** The browser does not tell. The dialog has the focus while it is open, so the window gets it back afterwards. */
  dialogClosed(pageId: number): void {
    this.#asking.delete(pageId);
  }
}

function originOf(address: string): string {
  const url = browserWorkspaceUrl(address);
  return url === null ? '' : new URL(url).origin;
}
