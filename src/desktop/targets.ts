// The browser's own list of pages, as it changes.
import { CodedError } from '../shared/coded-error.ts';
import { Emitter } from '../shared/event.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';

export type TargetInfo = Protocol.Target.TargetInfo;

export class Targets {
  readonly #known = new Map<string, TargetInfo>();
  readonly #admitted = new Set<string>();
  readonly #changed = new Emitter<TargetInfo>();
  readonly #settled = new Emitter<string>();
  readonly #gone = new Emitter<string>();
  readonly onChanged = this.#changed.event;
  readonly onGone = this.#gone.event;

  constructor(client: ProtocolClient) {
    const note = ({ targetInfo }: { targetInfo: TargetInfo }) => {
      this.#known.set(targetInfo.targetId, targetInfo);
      this.#changed.fire(targetInfo);
    };
    client.on('Target.targetCreated', note);
    client.on('Target.targetInfoChanged', note);
    client.on('Target.targetDestroyed', ({ targetId }) => {
      this.#known.delete(targetId);
      this.#admitted.delete(targetId);
      this.#gone.fire(targetId);
      this.#settled.fire(targetId);
    });
  }

  /** What this page opens at this address may load. */
  admit(openerId: string, url: string): void {
    for (const target of this.#known.values()) {
      if (target.openerId !== openerId || (target.url && target.url !== url)) continue;
      this.#admitted.add(target.targetId);
      this.#settled.fire(target.targetId);
    }
  }

  /** Settles when a page that another one opened was admitted, or has gone; at once for all other pages. */
  decided(targetId: string, timeoutMs = 15_000): Promise<void> {
    const isOpen = this.#known.get(targetId)?.openerId !== undefined && !this.#admitted.has(targetId);
    if (!isOpen) return Promise.resolve();
    return new Promise((resolve) => {
      const settle = () => {
        stop();
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(settle, timeoutMs);
      const stop = this.#settled.event((settled) => settled === targetId && settle());
    });
  }

  /** The first page for which `fits` holds, now or as soon as there is one. */
  find(fits: (target: TargetInfo) => boolean, timeoutMs = 15_000): Promise<TargetInfo> {
    return new Promise((resolve, reject) => {
      const found = [...this.#known.values()].find(fits);
      if (found) return resolve(found);
      const timer = setTimeout(() => {
        stop();
        reject(new CodedError('page-missing', 'The browser opened no page in time'));
      }, timeoutMs);
      const stop = this.onChanged((target) => {
        if (!fits(target)) return;
        stop();
        clearTimeout(timer);
        resolve(target);
      });
    });
  }
}
