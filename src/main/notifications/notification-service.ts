import { randomUUID } from 'node:crypto';
import { CHANNELS } from '../../contract/channels.ts';
import type { NotificationRecord } from '../../contract/types/app.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { Emitter } from '../../shared/event.ts';
import type { ShellHostServices } from '../desktop-host/create-desktop-host.ts';
import { emit } from '../ipc/handle.ts';
import type { MessageSender } from '../ipc/messages.ts';
import { createLogger } from '../logging/logger.ts';

// What the host has to tell its user: in the windows, and on the desktop while nobody looks at them.
const log = createLogger('notifications');

/** What nobody has seen yet. The oldest gives way. */
const MAX_HELD = 50;

export interface Notification extends Pick<NotificationRecord, 'kind' | 'title' | 'body' | 'sticky' | 'contextRef'> {
  /** Shown on the desktop too although the user looks at a window. */
  readonly bypassFocusGate?: boolean;
}

export interface NotificationNeeds {
  /** Absent where no window can be shown. */
  readonly desktop?: Pick<ShellHostServices, 'notificationOptions'>;
  readonly isDesktopAllowed: () => boolean;
  /** Brings a window to the user's eyes, and answers it. */
  readonly showWindow: () => Pick<MessageSender, 'contents'> | undefined;
}

interface Held {
  readonly record: NotificationRecord;
  readonly taken: () => void;
}

export class NotificationService {
  readonly #needs: NotificationNeeds;
  readonly #listening = new Map<number, Pick<MessageSender, 'contents'>>();
  readonly #delivering = new Emitter<NotificationRecord>();
  #held: readonly Held[] = [];

  /** At once, whether or not a window is there to show it. */
  readonly onNotification = this.#delivering.event;

  constructor(needs: NotificationNeeds) {
    this.#needs = needs;
  }

  /** The user looks at the application: the desktop need not tell them as well. */
  isFocusGateActive(): boolean {
    return this.#needs.desktop?.notificationOptions.isAnyWindowFocused() ?? false;
  }

  fire(notification: Notification): void {
    void this.deliver(notification);
  }

  /** Answers once a window has taken it, which may be long after the start. Without windows nobody does. */
  async deliver({ bypassFocusGate = false, ...told }: Notification): Promise<{ accepted: boolean }> {
    if (!this.#needs.desktop) return { accepted: false };
    const record: NotificationRecord = { ...told, id: randomUUID(), createdAt: Date.now() };
    this.#delivering.fire(record);
    if (bypassFocusGate || !this.isFocusGateActive()) this.#showOnDesktop(record);
    await new Promise<void>((taken) => {
      this.#held = [...this.#held, { record, taken }].slice(-MAX_HELD);
      this.#tellWindows();
    });
    return { accepted: true };
  }

  /** A window says whether it listens. What another one has shown already does not come again. */
  setListening(sender: Pick<MessageSender, 'contents'>, isListening: boolean): void {
    if (isListening) this.#listening.set(sender.contents.id, sender);
    else this.#listening.delete(sender.contents.id);
    this.#tellWindows();
  }

  /** The user wants to see what a notification speaks of. */
  open({ kind, contextRef }: Pick<NotificationRecord, 'kind' | 'contextRef'>): void {
    const window = this.#needs.showWindow();
    if (window) emit(window, CHANNELS.notification.clicked, { kind, contextRef });
  }

  #tellWindows(): void {
    for (const [id, { contents }] of this.#listening) if (contents.destroyed) this.#listening.delete(id);
    if (this.#listening.size === 0) return;
    const held = this.#held;
    this.#held = [];
    for (const { record, taken } of held) {
      emit([...this.#listening.values()], CHANNELS.notification.toast, record);
      taken();
    }
  }

  #showOnDesktop(record: NotificationRecord): void {
    const { desktop, isDesktopAllowed } = this.#needs;
    if (!desktop?.notificationOptions.isReady() || !isDesktopAllowed()) return;
    try {
      const { title, body } = record;
      const shown = desktop.notificationOptions.notificationFactory({ title, body });
      shown.on('click', () => this.open(record));
      shown.show();
    } catch (error) {
      log.warn('the desktop did not show a notification: %s', errorMessageOf(error));
    }
  }
}
