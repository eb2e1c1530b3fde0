// The protocol session through which agents drive a page. All actions on the page share it, and it ends with the first
// input of the user: what it makes the page believe is over then.
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { DebugSession } from '../../../desktop/types.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { BrowserActionError, type BrowserGuest } from '../contracts.ts';

export interface PageDialog {
  readonly type: string;
  readonly message: string;
}

export interface PageSession {
  send(method: string, params?: object): Promise<any>;
  onEvent(listener: (method: string, params: any) => void): () => void;
  /** What the page asks the user at this moment. It does nothing else until he has answered. */
  readonly dialog: PageDialog | undefined;
}

const ended = () => new BrowserActionError('debugger-unavailable', 'the page debugger session ended; try again');

export class PageSessions {
  readonly #sessions = new WeakMap<BrowserGuest, Promise<PageSession>>();

  /** Two actions that begin together get the same one. */
  attach(guest: BrowserGuest, signal: AbortSignal): Promise<PageSession> {
    signal.throwIfAborted();
    const known = this.#sessions.get(guest);
    if (known) return untilAborted(signal, known);
    const opening = this.#open(guest);
    this.#sessions.set(guest, opening);
    opening.catch(() => this.#forget(guest, opening));
    return untilAborted(signal, opening);
  }

  async #open(guest: BrowserGuest): Promise<PageSession> {
    let debug: DebugSession;
    try {
      debug = await guest.debug();
    } catch (error) {
      throw new BrowserActionError(
        'debugger-unavailable',
        `cannot control this tab (${errorMessageOf(error)}); close its developer tools and try again`,
      );
    }
    let isOpen = true;
    let dialog: PageDialog | undefined;
    const session: PageSession = {
      async send(method, params = {}) {
        if (!isOpen) throw ended();
        return debug.send(method, params);
      },
      onEvent(listener) {
        if (!isOpen) throw ended();
        return debug.onEvent(listener);
      },
      get dialog() {
        return dialog;
      },
    };
    debug.onEvent((method, params) => {
      if (method === 'Page.javascriptDialogOpening') dialog = params;
      if (method === 'Page.javascriptDialogClosed') dialog = undefined;
    });
    const lifetime = new DisposableStack();
    lifetime.defer(() => {
      isOpen = false;
      this.#forget(guest);
      debug.detach().catch(() => {}); // the page has gone already
    });
    const end = () => lifetime.dispose();
    lifetime.defer(debug.onClose(end));
    lifetime.defer(guest.on('input-event', ({ fromAgent, type }) => !fromAgent && type !== 'pointermove' && end()));
    try {
      for (const domain of ['DOM', 'Accessibility', 'Page']) await debug.send(`${domain}.enable`);
      // A page that loses the focus closes the list that the agent wants to choose from.
      await debug.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      if (!isOpen) throw ended();
      return session;
    } catch (error) {
      end();
      throw error;
    }
  }

  #forget(guest: BrowserGuest, session = this.#sessions.get(guest)): void {
    if (this.#sessions.get(guest) === session) this.#sessions.delete(guest);
  }
}
