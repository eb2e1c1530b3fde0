// Where the messages of all pages arrive. It names the sender and passes on: who may ask for what is the handlers' part.
import { CodedError } from '../shared/coded-error.ts';
import type { FromPage, ToPage } from './link-messages.ts';
import { createWire } from './page/wire.ts';
import type { Messages, Off, Sender } from './types.ts';

/**
 * Routes what bridges send to the functions registered under a channel name. `receive` gives a
 * `send` to all listeners of the channel and answers an `invoke` through `reply`, while
 * `answerSync` looks in a table of its own, so one channel name can have a handler in both. A
 * channel has at most one handler per table but any number of listeners.
 */
export const wire = createWire({
  // A byte array may be a view into a larger buffer, so offset and length go along; otherwise its
  // neighbours would be encoded too.
  encode: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  decode: (text) => new Uint8Array(Buffer.from(text, 'base64')),
});

type Handler = (sender: Sender, ...args: any[]) => unknown;

export class MessageHub implements Messages {
  readonly #handlers = new Map<string, Handler>();
  readonly #syncHandlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Handler>>();

  handle = (channel: string, handler: Handler): Off => claim(this.#handlers, channel, handler);

  handleSync = (channel: string, handler: Handler): Off => claim(this.#syncHandlers, channel, handler);

  on = (channel: string, listener: Handler): Off => {
    // A fresh wrapper for each registration: a listener added twice runs twice, and each returned
    // function removes only its own entry.
    const entry: Handler = (...args) => listener(...args);
    const set = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, set.add(entry));
    return () => void set.delete(entry);
  };

  /** Takes one message of a bridge and answers through `reply`, unless nobody waits. */
  receive(sender: Sender, message: FromPage, reply: (message: ToPage) => void): void {
    if (message[0] === 'send') {
      const [, channel, args] = message;
      // Iterates over a copy, so listeners may add or remove others while they run.
      for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
        try {
          listener(sender, ...args);
        } catch (error) {
          // Thrown outside of the loop: the remaining listeners still run, and the error surfaces
          // as an uncaught one.
          queueMicrotask(() => {
            throw error;
          });
        }
      }
    } else if (message[0] === 'invoke') {
      const [, id, channel, args] = message;
      // `#answer` is async, so a missing handler and a handler that throws at once both end up as
      // `failed`. Only the message text goes back.
      this.#answer(this.#handlers, sender, channel, args).then(
        (value) => reply(['answer', id, value]),
        (error: unknown) => reply(['failed', id, error instanceof Error ? error.message : String(error)]),
      );
    }
  }

  answerSync(sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
    return this.#answer(this.#syncHandlers, sender, channel, args);
  }

  async #answer(handlers: Map<string, Handler>, sender: Sender, channel: string, args: unknown[]): Promise<unknown> {
    const handler = handlers.get(channel);
    if (!handler) throw new CodedError('no-handler', `Nothing handles "${channel}"`);
    return handler(sender, ...args);
  }
}

function claim(handlers: Map<string, Handler>, channel: string, handler: Handler): Off {
  if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already`);
  handlers.set(channel, handler);
  return () => {
    // Calling this late leaves a different handler that has since claimed the channel in place.
    if (handlers.get(channel) === handler) handlers.delete(channel);
  };
}
