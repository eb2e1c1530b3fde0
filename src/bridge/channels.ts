import type {
  AnswerOf,
  ArgsOf,
  EventChannel,
  OneWayChannel,
  PayloadOf,
  RequestChannel,
  SynchronousChannel,
} from '../contract/channel-map.ts';
import type { HostLink } from '../shared/host-link.ts';

/** The link to the main process, typed by the contract. Every surface of the bridge is built over it. */
export interface Channels {
  readonly invoke: <C extends RequestChannel>(channel: C, ...args: ArgsOf<C>) => Promise<AnswerOf<C>>;
  readonly send: <C extends OneWayChannel>(channel: C, ...args: ArgsOf<C>) => void;
  readonly requestSync: <C extends SynchronousChannel>(channel: C, ...args: ArgsOf<C>) => AnswerOf<C>;
  /** The handler hears the payload alone. The answer removes exactly this subscription. */
  readonly subscribe: <C extends EventChannel>(channel: C, handler: (payload: PayloadOf<C>) => void) => () => void;
  readonly pathsOf: (files: readonly File[]) => Promise<string[]>;
}

export const openChannels = (link: HostLink): Channels => ({
  invoke: (channel, ...args) => link.invoke(channel, ...args) as Promise<AnswerOf<typeof channel>>,
  send: (channel, ...args) => link.send(channel, ...args),
  requestSync: (channel, ...args) => link.requestSync(channel, ...args) as AnswerOf<typeof channel>,
  subscribe: (channel, handler) => link.on(channel, (payload) => handler(payload)),
  pathsOf: (files) => link.pathsOf(files),
});
