/*
 * Keeps one immutable document in memory and mirrors it in a JSON file. Every change is a function
 * from the old document to a new one: `update` queues it, and `#write` applies all queued
 * functions in order, writes the result and only then makes it the current document. The file is
 * read once, on first use, and its outcome decides whether changes are accepted at all. `snapshot`
 * and `decision` wait for the writes already asked for, while `peekDecision` answers at once from
 * what is in memory.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  BROWSER_WORKSPACE_LIMITS,
  type BrowserBookmarkRequest,
  type BrowserLibrary,
  type BrowserLibraryEntry,
  type BrowserSiteDecision,
  type BrowserSitePermission,
  type BrowserSiteRule,
  type BrowserWorkspaceDocument,
  type BrowserWorkspaceState,
  browserWorkspaceUrl,
  parseBrowserWorkspaceDocument,
  parseBrowserWorkspaceRequest,
} from '../../../shared/browser-workspace.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { type HomeNamespace, homeNamespace } from '../../home/home-namespace.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('browser-workspace');

const FILE = 'workspace.json';
/** More than full lists of the longest addresses take: what was written here can always be read again. */
const MAX_FILE_BYTES = 32 * 1024 * 1024;
/**
 * Shared by all stores, so it must never be edited in place. Changes build new objects, and
 * snapshots are clones.
 */
const EMPTY: BrowserWorkspaceDocument = { version: 1, bookmarks: [], history: [], sitePermissions: [] };

export type BrowserLibrarySnapshot = BrowserLibrary & Pick<BrowserWorkspaceState, 'storageStatus'>;

const {
  bookmarks: MAX_BOOKMARKS,
  history: MAX_HISTORY,
  sitePermissions: MAX_RULES,
  titleLength,
} = BROWSER_WORKSPACE_LIMITS;

/**
 * Bookmarks, history and what the user decided about sites. A file that cannot be read is left as it is for the user to
 * mend, and until then no page gets a permission: a "block" may stand in it.
 */
export class BrowserWorkspaceStore {
  readonly #folder: Pick<HomeNamespace, 'dir' | 'writeJson'>;
  readonly #now: () => number;
  /**
   * What was last read or written with success. It is replaced as a whole, since `#write` compares
   * identities to see whether anything changed.
   */
  #document = EMPTY;
  /**
   * Undefined until the file was read, which `peekDecision` treats like an unreadable file.
   */
  #status: BrowserLibrarySnapshot['storageStatus'] | undefined;
  #loaded: Promise<void> | undefined;
  /**
   * The end of the chain of writes. It never rejects, so one failed write does not stop those
   * after it.
   */
  #written: Promise<unknown> = Promise.resolve();
  #changes: ((document: BrowserWorkspaceDocument) => BrowserWorkspaceDocument)[] = [];
  /** Begins after the present one, with all changes that have come until then: pages can navigate faster than a disk writes. */
  #nextWrite: Promise<void> | undefined;

  constructor(folder: Pick<HomeNamespace, 'dir' | 'writeJson'> = homeNamespace('browser-workspace'), now = Date.now) {
    this.#folder = folder;
    this.#now = now;
  }

  load(): Promise<void> {
    // Callers at the same time share one read, and a file found corrupt is not tried again by this
    // instance.
    this.#loaded ??= this.#read();
    return this.#loaded;
  }

  /** With every change that was asked for before. */
  async snapshot(): Promise<BrowserLibrarySnapshot> {
    await this.load();
    // Read after the load on purpose: an update called earlier resumes earlier, and has put its
    // write into `#written` by now.
    await this.#written;
    const { version: _, ...library } = this.#document;
    return structuredClone({ ...library, storageStatus: this.#status ?? 'corrupt' });
  }

  /** A change that answers the document it was given writes nothing. */
  async update(change: (document: BrowserWorkspaceDocument) => BrowserWorkspaceDocument): Promise<void> {
    await this.load();
    // Nothing is queued for an unreadable file, so it cannot be overwritten.
    if (this.#status !== 'ready') throw new CodedError('storage-unavailable');
    this.#changes.push(change);
    if (!this.#nextWrite) {
      // Only the first change of a batch starts a write. With one write under way, changes 2, 3
      // and 4 all join the single write that follows it.
      this.#nextWrite = this.#written.then(() => this.#write());
      this.#written = this.#nextWrite.catch(() => {}); // told to who asked
    }
    // There is no await since the push, so this is still the write that holds the change. All
    // callers of a batch share its success or failure.
    await this.#nextWrite;
  }

  async #write(): Promise<void> {
    // Cleared before the queue is emptied and before the first await. A change that comes during
    // the write must open a new batch, or it would wait for a write that does not contain it.
    this.#nextWrite = undefined;
    // Each change sees the result of those before it, not the document from when it was asked for.
    const next = this.#changes.splice(0).reduce((document, change) => change(document), this.#document);
    if (next === this.#document) return;
    await this.#folder.writeJson(FILE, next).catch((error: unknown) => {
      log.error({ err: error }, 'the library of the browser could not be written');
      throw new CodedError('storage-unavailable');
    });
    // Set only after the write succeeded, so memory never holds what the file lacks.
    this.#document = next;
  }

  async setBookmark(request: BrowserBookmarkRequest): Promise<void> {
    const wanted = parseBrowserWorkspaceRequest('setBookmark', request);
    if (!wanted) throw new CodedError('bad-request');
    const { url, title, bookmarked } = wanted;
    await this.update((document) => {
      // The parsed address is used, not the one in the request: entries are compared as plain
      // strings, and two spellings of one page would both stay.
      const others = without(document.bookmarks, url);
      const bookmarks = bookmarked ? [{ url, title, at: this.#now() }, ...others] : others;
      // The newest stand in front, so the cut takes the oldest.
      return { ...document, bookmarks: bookmarks.slice(0, MAX_BOOKMARKS) };
    });
  }

  async recordVisit(address: string, pageTitle: string): Promise<void> {
    const visit = visited(address, pageTitle);
    // Pages may lie at addresses that the library does not take. That is no error, unlike in
    // `setBookmark`, where the user asked for it.
    if (!visit) return;
    await this.update((document) => ({
      ...document,
      history: [{ ...visit, at: this.#now() }, ...without(document.history, visit.url)].slice(0, MAX_HISTORY),
    }));
  }

  /** Pages name themselves after they were visited, and again whenever they like. */
  async updateHistoryTitle(address: string, pageTitle: string): Promise<void> {
    const visit = visited(address, pageTitle);
    if (!visit) return;
    const isOutdated = ({ url, title }: BrowserLibraryEntry) => url === visit.url && title !== visit.title;
    await this.update((document) => {
      // The same document tells `#write` that there is nothing to do, so a page that repeats its
      // title costs no write.
      if (!document.history.some(isOutdated)) return document;
      const history = document.history.map((entry) => (isOutdated(entry) ? { ...entry, title: visit.title } : entry));
      return { ...document, history };
    });
  }

  clearHistory(): Promise<void> {
    return this.update((document) => ({ ...document, history: [] }));
  }

  async setSitePermission({ origin, permission, decision }: BrowserSiteRule): Promise<void> {
    // Only these three fields are taken over, so extra properties of the argument do not get into
    // the file.
    const rule = { origin, permission, decision };
    // Serves the check of the request only and is not stored.
    const anyTab = { tabId: 'site-rule', documentGeneration: 1 };
    if (!parseBrowserWorkspaceRequest('setSitePermission', { ...anyTab, ...rule })) throw new CodedError('bad-request');
    await this.update((document) => {
      const others = document.sitePermissions.filter((other) => !isAbout(other, origin, permission));
      // "ask" is kept as the absence of a rule, which both lookups answer with "ask" again.
      const sitePermissions = decision === 'ask' ? others : [rule, ...others];
      return { ...document, sitePermissions: sitePermissions.slice(0, MAX_RULES) };
    });
  }

  async decision(origin: string, permission: BrowserSitePermission): Promise<BrowserSiteDecision> {
    const { sitePermissions } = await this.snapshot();
    return sitePermissions.find((rule) => isAbout(rule, origin, permission))?.decision ?? 'ask';
  }

  /** For questions that cannot wait. */
  peekDecision(origin: string, permission: BrowserSitePermission): BrowserSiteDecision {
    if (this.#status !== 'ready') return 'block';
    return this.#document.sitePermissions.find((rule) => isAbout(rule, origin, permission))?.decision ?? 'ask';
  }

  async #read(): Promise<void> {
    try {
      const path = join(this.#folder.dir, FILE);
      // Asked before reading, so a huge file is not loaded into memory first.
      if ((await stat(path)).size > MAX_FILE_BYTES) throw new Error('It is too large');
      const document = parseBrowserWorkspaceDocument(JSON.parse(await readFile(path, 'utf8')));
      if (!document) throw new Error('Its entries are not sound');
      this.#document = document;
      this.#status = 'ready';
    } catch (error) {
      // A missing file is the normal first start: the store is ready with the empty document.
      // Broken JSON and unsound entries carry no such code and count as corrupt.
      const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
      this.#status = isMissing ? 'ready' : 'corrupt';
      if (!isMissing) log.warn({ err: error }, 'the library of the browser cannot be read, and stays as it is');
    }
  }
}

const without = (entries: readonly BrowserLibraryEntry[], url: string) => entries.filter((entry) => entry.url !== url);

const isAbout = (rule: BrowserSiteRule, origin: string, permission: BrowserSitePermission): boolean =>
  rule.origin === origin && rule.permission === permission;

function visited(address: string, pageTitle: string): Omit<BrowserLibraryEntry, 'at'> | undefined {
  const url = browserWorkspaceUrl(address);
  // The title is cut here for visits and later titles alike. `updateHistoryTitle` therefore
  // compares cut with cut, and a long title does not look new each time.
  return url === null ? undefined : { url, title: pageTitle.slice(0, titleLength) };
}
