// The browser's own list of pages, as it changes.
import { CodedError } from '../shared/coded-error.ts';
import { Emitter } from '../shared/event.ts';
import type { ProtocolClient } from './protocol.ts';
import type { Protocol } from './protocol-types.ts';

export type TargetInfo = Protocol.Target.TargetInfo;

export class Targets {
  readonly #known = new Map<string, TargetInfo>();
  readonly #changed = new Emitter<TargetInfo>();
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
      this.#gone.fire(targetId);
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
