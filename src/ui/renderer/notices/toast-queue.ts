/*
 * Holds the state of the status bar as one immutable snapshot: the standing items and the queue of
 * toasts, whose first entry is the visible one. Every change of the toasts goes through a single
 * method, which picks the visible toast, publishes the snapshot and sets the one timer. When that
 * timer fires it removes the head, and the next toast moves up with its full time.
 */
import { Emitter } from '../../../shared/event.ts';
import type { NoticeSeverity } from './notice.ts';
import type { SuppressedNoticeKinds } from './suppressed-notice-kinds.ts';
import { normalizeToast, type Toast, type ToastInput } from './toast.ts';

/** Something that the status bar shows all the time. */
export interface StatusItem {
  id: string;
  severity: NoticeSeverity;
  /** A glyph. */
  label?: string;
  value?: string;
  /** A coloured dot in place of label and value. */
  dot?: boolean;
  a11yLabel?: string;
  tooltip?: string;
  onClick?: () => void;
}

export interface ToastsSnapshot {
  persistent: readonly StatusItem[];
  toasts: readonly Toast[];
  visibleToast: Toast | null;
  /** How many wait behind the visible one. */
  pendingCount: number;
}

declare module '../shell/window-services.ts' {
  interface WindowServices {
    toasts: ToastQueue;
  }
}

interface ToastQueueNeeds {
  silenced: Pick<SuppressedNoticeKinds, 'has' | 'add'>;
  defaultToastTtlMs?: number;
}

// One toast is shown at a time, for as long as it takes to read; the others wait behind it.
export class ToastQueue {
  readonly #silenced: ToastQueueNeeds['silenced'];
  readonly #defaultTtlMs: number;
  readonly #changed = new Emitter<void>();
  #snapshot: ToastsSnapshot = { persistent: [], toasts: [], visibleToast: null, pendingCount: 0 };
  #timer: ReturnType<typeof setTimeout> | undefined;
  #pushed = 0;
  /**
   * Holds can overlap; toasts come back when the count is zero again.
   */
  #holds = 0;
  #releasedAt = 0;

  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): ToastsSnapshot => this.#snapshot;

  constructor({ silenced, defaultToastTtlMs = 5000 }: ToastQueueNeeds) {
    this.#silenced = silenced;
    this.#defaultTtlMs = defaultToastTtlMs;
  }

  /**
   * The counter only rises, so an id made here is not used again by this queue, even after its
   * toast has gone.
   */
  pushToast = (input: ToastInput): string => this.upsertToast(`toast:${++this.#pushed}`, input);

  upsertToast = (id: string, input: ToastInput): string => {
    const toast = normalizeToast(id, input, this.#defaultTtlMs);
    // A silenced toast is not queued, but the caller still gets the id; removing that id later
    // does nothing.
    if (toast.suppressible && toast.kind && this.#silenced.has(toast.kind)) return id;
    const { toasts } = this.#snapshot;
    const at = toasts.findIndex((queued) => queued.id === id);
    // A known id is replaced in its place, with a fresh deadline; an unknown one goes to the end.
    this.#setToasts(at < 0 ? [...toasts, toast] : toasts.with(at, toast));
    return id;
  };

  removeToast = (id: string): void => this.#remove((toast) => toast.id === id);

  suppressToastKind = (kind: string): void => {
    this.#silenced.add(kind);
    this.#remove((toast) => toast.kind === kind);
  };

  /** Shows no toast until the answer is called: where they would lie, something else needs the room. */
  hold = (): (() => void) => {
    this.#holds += 1;
    this.#setToasts(this.#snapshot.toasts);
    // Each caller has its own flag, so calling one release twice cannot end the hold of another.
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.#holds -= 1;
      if (this.#holds === 0) this.#releasedAt = Date.now();
      this.#setToasts(this.#snapshot.toasts);
    };
  };

  upsertPersistent = (item: StatusItem): void => {
    const { persistent } = this.#snapshot;
    const at = persistent.findIndex(({ id }) => id === item.id);
    // Without this check, repeating an equal item would notify subscribers for nothing.
    if (at >= 0 && isSameItem(persistent[at]!, item)) return;
    this.#change({ persistent: at < 0 ? [...persistent, item] : persistent.with(at, item) });
  };

  removePersistent = (id: string): void => {
    const { persistent } = this.#snapshot;
    if (persistent.some((item) => item.id === id)) {
      this.#change({ persistent: persistent.filter((item) => item.id !== id) });
    }
  };

  #remove(isGone: (toast: Toast) => boolean): void {
    const { toasts } = this.#snapshot;
    const kept = toasts.filter((toast) => !isGone(toast));
    if (kept.length === toasts.length) return;
    const [head, ...rest] = kept;
    // expiresAt was set when the toast was pushed, so one that waited may already be past it. A
    // toast that becomes the head therefore starts anew, while removing one further back leaves
    // the head's deadline alone.
    const isNewHead = head !== undefined && head !== toasts[0];
    this.#setToasts(isNewHead ? [{ ...head, expiresAt: Date.now() + head.ttlMs }, ...rest] : kept);
  }

  #setToasts(toasts: readonly Toast[]): void {
    const visibleToast = (this.#holds === 0 && toasts[0]) || null;
    this.#change({ toasts, visibleToast, pendingCount: visibleToast ? toasts.length - 1 : 0 });
    // This comes before the return, or the timer of an earlier head could remove a toast while it
    // is held back.
    clearTimeout(this.#timer);
    if (!visibleToast || visibleToast.sticky) return;
    // The deadline is absolute, so pushing a toast behind the head does not prolong it. After a
    // hold the full time counts from the release: with a ttlMs of 5000, an expiresAt of 5000 and a
    // release at 61,000, the toast stays until 66,000.
    const until = Math.max(visibleToast.expiresAt, this.#releasedAt + visibleToast.ttlMs);
    this.#timer = setTimeout(() => this.removeToast(visibleToast.id), Math.max(0, until - Date.now()));
  }

  /**
   * Parts that are not in the change keep their identity, and a new outer object is what tells
   * subscribers of getSnapshot that something changed.
   */
  #change(change: Partial<ToastsSnapshot>): void {
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#changed.fire();
  }
}

const SHOWN = ['id', 'severity', 'label', 'value', 'dot', 'a11yLabel', 'tooltip'] as const;
const isSameItem = (a: StatusItem, b: StatusItem): boolean => SHOWN.every((field) => a[field] === b[field]);
