// Runs first in the isolated world of a window. It alone holds the binding to the main process; the bridge script after it
// gets the globals of `BridgeGlobals`.
import type { BridgeGlobals, HostLink } from '../../shared/host-link.ts';
import type {
  BridgeOrders,
  FolderListing,
  FromPage,
  Layer,
  Orders,
  PageOrders,
  ToPage,
  WindowNews,
} from '../link-messages.ts';
import { browserWire as wire } from './browser-wire.ts';
import { desktopOrders } from './desktop-orders.ts';
import { choosePath, showMessage } from './dialog.ts';
import { showMenu } from './menu.ts';
import { isWindowPage } from './own-frame.ts';
import { followWindow } from './window-watch.ts';
import { LAYER, linkWorlds } from './world-link.ts';

/**
 * Links a window's scripts to the main process over one text binding. Calls go out through `post`,
 * and those that expect an answer wait in a map under a number until `__qorReceive` brings the
 * reply with the same number. Orders come in the same way and are carried out here, or by the
 * function that the page's world handed over through `serve`. `hostLink` is what the bridge script
 * uses; `layer` is the narrower access that the page's world gets.
 */
interface World extends BridgeGlobals {
  __qorHost(text: string): void;
  __qorReceive: (text: string) => void;
  __qorFiles: Map<number, readonly File[]>;
  __qorChooser: HTMLInputElement | undefined;
}
const world = globalThis as unknown as { -readonly [K in keyof World]: World[K] };

function startBridge(): void {
  const report = world.__qorHost;
  const post = (message: FromPage) => report(wire.encode(message));
  // The resolve and reject functions of each open question, by its number.
  const waiting = new Map<number, [(value: unknown) => void, (error: Error) => void]>();
  const listeners = new Map<string, Set<(...args: any[]) => void>>();
  let lastId = 0;

  const ask = (message: (id: number) => FromPage): Promise<unknown> =>
    new Promise((resolve, reject) => {
      const id = ++lastId;
      // Registered before the message leaves, so that the answer finds its entry.
      waiting.set(id, [resolve, reject]);
      post(message(id));
    });

  let accelerators: Record<string, string> = {};
  // The guests' elements live in the page's world, whose script gives its hand here.
  let hand: Parameters<Layer['serve']>[0] | undefined;
  // The mapped type demands an entry for every order of `BridgeOrders`. An order whose name is not
  // in here goes to `hand`.
  const own: { [O in keyof BridgeOrders]: (...args: any[]) => unknown } = {
    popupMenu: showMenu,
    showMessage,
    choosePath: (question) =>
      choosePath(question, (folder) => ask((id) => ['ask', id, 'listFolder', [folder]]) as Promise<FolderListing>),
    chooseFiles: (multiple: boolean, accept: string) =>
      new Promise((resolve) => {
        const input = Object.assign(document.createElement('input'), { type: 'file', multiple, accept });
        // `hostLink` is declared further down, which works because this runs only after the setup.
        // Resolving with a promise also passes on its failure.
        input.addEventListener('change', () => resolve(hostLink.pathsOf([...(input.files ?? [])])));
        input.addEventListener('cancel', () => resolve([]));
        world.__qorChooser = input;
        post(['window', { kind: 'file-chooser' }]); // the main process presses it: the page may open none by itself
      }),
    ...desktopOrders,
    accelerators: (keys: Record<string, string>) => {
      accelerators = keys;
    },
  };
  // The async wrapper turns a synchronous throw into a rejection, so either way a `done` with this
  // number goes back. A page order that comes before `serve` was called is answered with
  // `undefined`.
  const obey = (id: number, order: keyof Orders, args: unknown[]) =>
    void (async () =>
      order in own ? own[order as keyof BridgeOrders](...args) : hand?.(order as keyof PageOrders, ...args))().then(
      (value) => post(['done', id, value]),
      (error: Error) => post(['done', id, undefined, error.message]),
    );
  const layer: Layer = {
    ask: async (question, ...args) => {
      // The page's world may have been taken over, and the disk is none of its business.
      if ((question as string) === 'listFolder') throw new Error('Only the bridge lists folders');
      return ask((id) => ['ask', id, question, args]) as never;
    },
    serve: (obedient) => {
      hand = obedient;
    },
  };

  const take = (message: ToPage) => {
    if (message[0] === 'event') {
      // A copy, since a listener may remove itself while it runs.
      for (const listener of [...(listeners.get(message[1]) ?? [])]) listener(...message[2]);
      return;
    }
    if (message[0] === 'do') return obey(message[1], message[2], message[3]);
    // An answer to an unknown number, or a second one to the same number, finds no entry and is
    // dropped.
    const [resolve, reject] = waiting.get(message[1]) ?? [];
    waiting.delete(message[1]);
    if (message[0] === 'failed') reject?.(new Error(message[2]));
    else resolve?.(message[2]);
  };

  world.__qorReceive = (text) => {
    for (const message of wire.decode(text) as ToPage[]) {
      try {
        take(message);
      } catch (error) {
        reportError(error); // the messages after it still arrive
      }
    }
  };

  const files = new Map<number, readonly File[]>();
  world.__qorFiles = files;

  const hostLink: HostLink = {
    invoke: (channel, ...args) => ask((id) => ['invoke', id, channel, args]),
    send: (channel, ...args) => post(['send', channel, args]),
    on(channel, listener) {
      const entry = (...args: unknown[]) => listener(...args);
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(entry));
      return () => void set.delete(entry);
    },
    // The request is synchronous and blocks the window until the answer is there. Any status but
    // 200 becomes an exception with the response text as its message.
    requestSync(channel, ...args) {
      const request = new XMLHttpRequest();
      const query = `args=${encodeURIComponent(wire.encode(args))}`;
      request.open('GET', `https://sync.qor.internal/${encodeURIComponent(channel)}?${query}`, false);
      request.send();
      if (request.status !== 200) throw new Error(request.responseText || `No answer on "${channel}"`);
      return wire.decode(request.responseText);
    },
    async pathsOf(chosen) {
      // Taken from the same counter as the question numbers, so the key and the question's number
      // differ: if the key is 5, the question gets 6.
      const key = ++lastId;
      files.set(key, chosen);
      try {
        // The `await` matters: without it `finally` would remove the files before the main process
        // has answered.
        return (await ask((id) => ['paths', id, key, chosen.length])) as string[];
      } finally {
        files.delete(key);
      }
    },
  };

  world.hostLink = hostLink;
  // Has to come before the calls below, which put things into the page's world through it.
  world.exposeInPage = linkWorlds(false);
  world.exposeInPage(LAYER, layer);
  const tell = (news: WindowNews) => post(['window', news]);
  // The closure reads the variable at each key press, so a table that arrives later with the
  // `accelerators` order takes effect.
  followWindow(tell, (keys) => accelerators[keys]);
  // A window of ours shows no foreign page and opens no browser window: such addresses go to the main process.
  world.exposeInPage('open', (url?: string | URL) => {
    // Relative addresses are resolved against the page, and a missing one gives the page's own
    // address.
    tell({ kind: 'open', url: new URL(url ?? '', location.href).href });
    return null;
  });
}

if (isWindowPage()) startBridge();
