// The main process as a table of answers: the real bridge over it gives a page its globals. For view tests, and for work
// on the window alone.
import { installHostDocumentPreload } from '../src/bridge/install.ts';
import type { PageGlobals } from '../src/bridge/globals.ts';
import { CHANNELS } from '../src/contract/app-contract.ts';
import type { BridgeSetup } from '../src/contract/bridge-setup.ts';
import type {
  AnswerOf,
  ArgsOf,
  ChannelName,
  EventChannel,
  PayloadOf,
  RequestChannel,
  SynchronousChannel,
} from '../src/contract/channel-map.ts';
import type { IpcFailure } from '../src/contract/ipc-result.ts';
import { DEFAULT_SETTINGS } from '../src/shared/app-settings.ts';
import { DEFAULT_APPEARANCE } from '../src/shared/appearance.ts';
import type { HostLink } from '../src/shared/host-link.ts';

/**
 * An answer may also be a failure or a promise, so a test can play a refusal or a slow reply.
 */
type Answer<C> = (...args: ArgsOf<C>) => AnswerOf<C> | IpcFailure | Promise<AnswerOf<C> | IpcFailure>;
export type FakeAnswers = { [C in RequestChannel | SynchronousChannel]?: Answer<C> };

export interface FakeHost {
  readonly link: HostLink;
  /** Every request and one-way message, in order. */
  readonly sent: { channel: ChannelName; args: unknown[] }[];
  readonly argsOf: (channel: ChannelName) => unknown[][];
  readonly answer: (answers: FakeAnswers) => void;
  /** How many subscriptions the page holds on the channel. */
  readonly listeners: (channel: EventChannel) => number;
  readonly fire: <C extends EventChannel>(channel: C, payload: PayloadOf<C>) => void;
}

/**
 * Each call makes a new object, so a page that changes the appearance it was given does not change
 * the next answer.
 */
const appearance = () => ({ ...DEFAULT_APPEARANCE });
const usual: FakeAnswers = {
  [CHANNELS.settings.initialAppearance]: () => ({ ok: true, appearance: appearance(), glass: 'unsupported' }),
  [CHANNELS.settings.get]: () => ({ ...DEFAULT_SETTINGS, appearance: appearance() }),
};

export function createFakeHost(given: FakeAnswers = {}): FakeHost {
  const answers = new Map<string, (...args: any[]) => unknown>();
  const listeners = new Map<string, Set<(...args: any[]) => void>>();
  const sent: FakeHost['sent'] = [];

  // The request is noted before its answer is looked up, so it appears in sent even when nothing
  // handles it and this throws.
  const take = (channel: string, args: unknown[]): unknown => {
    sent.push({ channel: channel as ChannelName, args });
    const answer = answers.get(channel);
    if (!answer) throw new Error(`Nothing handles "${channel}"`);
    return answer(...args);
  };

  const host: FakeHost = {
    sent,
    link: {
      // Being async, this turns an error from take into a rejected promise, while requestSync
      // below throws it straight at the caller.
      invoke: async (channel, ...args) => take(channel, args),
      requestSync: (channel, ...args) => take(channel, args),
      // A one-way message needs no answer, so it is only recorded and cannot fail for want of one.
      send: (channel, ...args) => void sent.push({ channel: channel as ChannelName, args }),
      on(channel, listener) {
        // A wrapper for each subscription keeps them apart in the set. The same listener added
        // twice is called twice, and each returned function removes just its own entry; calling
        // that again does nothing.
        const entry = (...args: unknown[]) => listener(...args);
        const all = listeners.get(channel) ?? new Set();
        listeners.set(channel, all.add(entry));
        return () => void all.delete(entry);
      },
      // A file without a path gives an empty string, so the result stays as long as the list of
      // files.
      pathsOf: async (files) => files.map((file) => (file as File & { path?: string }).path ?? ''),
    },
    argsOf: (channel) => sent.filter((message) => message.channel === channel).map(({ args }) => args),
    answer(more) {
      // An answer given later replaces the earlier one for its channel, and the others stay, so a
      // test can change one reply midway.
      for (const [channel, answer] of Object.entries(more)) answers.set(channel, answer);
    },
    listeners: (channel) => listeners.get(channel)?.size ?? 0,
    fire(channel, payload) {
      // Goes through a copy, so a listener that subscribes or unsubscribes meanwhile does not
      // change who gets this event. A channel without listeners is passed over quietly.
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
    },
  };
  // The caller's answers come last and win over the usual ones.
  host.answer({ ...usual, ...given });
  return host;
}

/**
 * A field given in setup replaces the whole field here: an environment without NODE_ENV leaves it
 * unset.
 */
const setUp: BridgeSetup = { platform: 'linux', arguments: [], environment: { NODE_ENV: 'test' } };

/** Puts the bridge's globals on this page, over those of an earlier call. */
export function installFakeHost(
  given: FakeAnswers = {},
  setup: Partial<BridgeSetup> = {},
): FakeHost & { globals: PageGlobals } {
  const host = createFakeHost(given);
  const expose = (name: string, value: unknown) =>
    Object.defineProperty(globalThis, name, { value, configurable: true, enumerable: true, writable: true });
  const globals = installHostDocumentPreload({ hostLink: host.link, exposeInPage: expose }, { ...setUp, ...setup });
  // The globals are added to the same host object, so its methods go on working on the state the
  // bridge uses.
  return Object.assign(host, { globals });
}

/** What the browser says after a key press or a click. */
export function setUserActivation(isActive: boolean): void {
  // Defined on navigator itself, the value hides the browser's own until the next call, which
  // configurable allows to replace it.
  Object.defineProperty(navigator, 'userActivation', { value: { isActive }, configurable: true });
}
