import { realpath } from 'node:fs/promises';
import type { MessageSender } from '../messages.ts';

// Which files a page may name: those that the user chose in it, dropped on it or pasted into it. They are forgotten with
// the page.
export class GrantedFiles {
  readonly #byPage = new WeakMap<MessageSender['contents'], Map<string, string>>();

  grant({ contents }: MessageSender, path: string, realPath: string): void {
    const files = this.#byPage.get(contents) ?? new Map<string, string>();
    this.#byPage.set(contents, files.set(path, realPath));
  }

  revoke({ contents }: MessageSender, path: string): void {
    this.#byPage.get(contents)?.delete(path);
  }

  /** Nothing for any other path, nor when the path leads elsewhere by now. */
  async realPathOf({ contents }: MessageSender, path: unknown): Promise<string | undefined> {
    const granted = typeof path === 'string' ? this.#byPage.get(contents)?.get(path) : undefined;
    if (granted === undefined) return undefined;
    const now = await realpath(path as string).catch(() => undefined);
    return now === granted ? granted : undefined;
  }
}
