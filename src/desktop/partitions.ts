// What the guests of one partition share: their storage, and who decides for them.
import { readFile } from 'node:fs/promises';
import { writeUtf8FileAtomic } from '../main/files/atomic-write.ts';
import type { Contents } from './contents.ts';
import type { TargetSession } from './protocol.ts';
import type { Cookie, Download, PermissionRequest, StoragePartition } from './types.ts';

export interface Member {
  contents: Contents;
  clearData: () => Promise<void>;
}

interface PartitionNeeds {
  /** Runs `work` with a hidden guest of the partition. Answers false when no window can hold one. */
  withGuest: (partition: string, work: (member: Member) => Promise<unknown>) => Promise<boolean>;
  toClear: ClearingList;
}

/**
 * Has no access to the storage by itself: the cookie and permission commands go through the
 * session of a guest, which `#withMember` finds. Until the application sets its deciders,
 * permissions and downloads are refused, while requests are not filtered.
 */
export class Partition implements StoragePartition {
  readonly name: string;
  readonly scripts: string[] = [];
  readonly members = new Set<Member>();
  readonly #needs: PartitionNeeds;
  #permission: (request: PermissionRequest) => Promise<boolean> = async () => false;
  #admits: (download: Download) => boolean = () => false;
  #allows: ((request: { url: string; mainFrame: boolean }) => boolean) | undefined;

  constructor(name: string, needs: PartitionNeeds) {
    this.name = name;
    this.#needs = needs;
  }

  get filtered(): boolean {
    return this.#allows !== undefined;
  }

  /**
   * Also answers an empty list when no window can hold a guest. With a `url` it gives only the
   * cookies that apply to that address.
   */
  async cookies(url?: string): Promise<Cookie[]> {
    let found: Cookie[] = [];
    // The result leaves through `found`, because `#withMember` tells only whether the work was
    // done.
    await this.#withMember(async ({ contents: { session } }) => {
      const { cookies } = url
        ? await session.send('Network.getCookies', { urls: [url] })
        : await session.send('Network.getAllCookies');
      found = cookies;
    });
    return found;
  }

  async setCookie(cookie: Partial<Cookie> & { name: string; value: string; url?: string }): Promise<void> {
    await this.#withMember(async ({ contents: { session } }) => {
      const { success } = await session.send('Network.setCookie', cookie);
      // A refusal comes as an ordinary answer, not as a failed command, so it is turned into an
      // error here.
      if (!success) throw new Error(`The browser refused the cookie "${cookie.name}"`);
    });
  }

  async clear(): Promise<void> {
    // False when no window can hold a guest, and also when the clearing itself fails. Either way
    // the name is noted for later.
    const cleared = await this.#withMember(({ clearData }) => clearData()).catch(() => false);
    if (!cleared) await this.#needs.toClear.add(this.name); // before its next guest loads
  }

  /** Called before a new guest loads its first page. */
  async join(member: Member): Promise<void> {
    if (await this.#needs.toClear.take(this.name)) await member.clearData();
    // Joins only after the clearing, so no other work picks a guest whose storage is about to be
    // emptied.
    this.members.add(member);
    // Keeps `#withMember` from choosing a guest that has gone.
    member.contents.on('destroyed', () => this.members.delete(member));
  }

  onPermission(decide: (request: PermissionRequest) => Promise<boolean>): void {
    this.#permission = decide;
  }
  onDownload(admit: (download: Download) => boolean): void {
    this.#admits = admit;
  }
  /**
   * Reaches only the sessions that `filterRequests` takes on afterwards, since each keeps the
   * function it found then.
   */
  filter(allows: (request: { url: string; mainFrame: boolean }) => boolean): void {
    this.#allows = allows;
  }
  addFrameScript(source: string): void {
    this.scripts.push(source);
  }

  /**
   * Back to "prompt", which is neither granted nor denied: the origin may ask again.
   */
  async forgetNotifications(origin: string): Promise<void> {
    const permission = { name: 'notifications' };
    await this.#withMember(({ contents: { session } }) =>
      session.send('Browser.setPermission', { permission, setting: 'prompt', origin }),
    );
  }

  async permits(request: PermissionRequest): Promise<boolean> {
    return this.#permission(request);
  }
  admits(download: Download): boolean {
    return this.#admits(download);
  }

  /** Lets only the allowed requests of one frame or worker out. */
  async filterRequests(session: TargetSession, mainFrameId: string): Promise<void> {
    const allows = this.#allows;
    // Without a filter nothing is paused, which spares each request the way through this process.
    if (!allows) return;
    session.on('Fetch.requestPaused', ({ requestId, request, frameId, resourceType }) => {
      // The document of an embedded frame is of type Document too, but has another frame id, so it
      // counts as false here.
      const mainFrame = resourceType === 'Document' && frameId === mainFrameId;
      const answer = allows({ url: request.url, mainFrame })
        ? session.send('Fetch.continueRequest', { requestId })
        : session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
      answer.catch(() => {}); // the frame is gone, and its request too
    });
    // Comes after the listener: a paused request waits until somebody answers it.
    await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
  }

  /**
   * Runs `work` with the guest that joined first, or with a hidden one if there is none. False
   * means that no window could hold one; errors of `work` go on to the caller.
   */
  async #withMember(work: (member: Member) => Promise<unknown>): Promise<boolean> {
    const [member] = this.members;
    if (!member) return this.#needs.withGuest(this.name, work);
    await work(member);
    return true;
  }
}

/** Partitions that were to be cleared while no window could do it. Kept on disk, so that a restart forgets none. */
export class ClearingList {
  readonly #file: string;
  /**
   * Holds the promise and not the set, so that calls that come together share one read and one
   * set. After that the file is only written.
   */
  #names: Promise<Set<string>> | undefined;

  constructor(file: string) {
    this.#file = file;
  }

  async add(name: string): Promise<void> {
    const names = await this.#read();
    names.add(name);
    await this.#write(names);
  }

  /**
   * Answers true once for each noted name. The name leaves the set before the write is awaited, so
   * of two guests that join together only one is told to clear. A name that isn't listed costs no
   * write.
   */
  async take(name: string): Promise<boolean> {
    const names = await this.#read();
    if (!names.delete(name)) return false;
    await this.#write(names);
    return true;
  }

  #read(): Promise<Set<string>> {
    this.#names ??= readFile(this.#file, 'utf8')
      .then((text) => new Set(JSON.parse(text) as string[]))
      .catch(() => new Set<string>()); // there is no list yet
    return this.#names;
  }

  #write(names: Set<string>): Promise<void> {
    // Spread into an array first, because JSON makes {} of a set. The whole list is written each
    // time.
    return writeUtf8FileAtomic(this.#file, JSON.stringify([...names]));
  }
}
