// The client of the DevTools protocol on a pair of pipes. Never on a port: any local program could act through one.
import type { Readable, Writable } from 'node:stream';
import { CodedError } from '../shared/coded-error.ts';
import type { Protocol } from './protocol-types.ts';

/**
 * Calling it removes the listener. A second call does nothing.
 */
type Off = () => void;
type Method = keyof Protocol.CommandParameters;
type EventName = keyof Protocol.Events;

export interface ProtocolSession {
  send<M extends Method>(method: M, params?: Protocol.CommandParameters[M]): Promise<Protocol.CommandReturnValues[M]>;
  on<E extends EventName>(event: E, listener: (params: Protocol.Events[E]) => void): Off;
}

export interface TargetSession extends ProtocolSession {
  readonly targetId: string;
  readonly sessionId: string;
  readonly closed: boolean;
  /** Every event, for callers that speak the protocol themselves. */
  onAny: (listener: (method: string, params: unknown) => void) => Off;
  onClosed: (listener: () => void) => Off;
  detach: () => Promise<void>;
}

/**
 * A command still without its answer. `sessionId` is '' for commands to the browser itself; it
 * decides which calls fail when a session ends, and with which error code.
 */
interface Waiting {
  sessionId: string;
  method: string;
  resolve: (result: never) => void;
  reject: (error: Error) => void;
}

/**
 * An answer carries the `id` of its command, an event carries none: `#take` tells them apart by
 * that alone.
 */
interface Message {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

const ANY = '*';

export class ProtocolClient implements ProtocolSession {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  /**
   * The key is the session id directly followed by the event name: session "S1" and
   * "Page.loadEventFired" give "S1Page.loadEventFired". Events of the browser itself have no
   * prefix.
   */
  readonly #listeners = new Map<string, Set<(...values: never[]) => void>>();
  /**
   * The ids of the sessions that are open. `closed`, `detach` and `#send` all look here, so
   * removing an id closes the session for all three.
   */
  readonly #sessions = new Set<string>();
  #lastId = 0;
  #open = true;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    let parts: Buffer[] = [];
    // A chunk may hold part of a message or several. After `{"id"` and then `:1}\0{"id":2}\0`, the
    // first chunk waits in `parts`, and the second completes one message and brings another.
    input.on('data', (data: Buffer) => {
      // Messages end with a zero byte. Pieces are joined once, so that a large answer costs no more than its size.
      for (let start = 0; ;) {
        const end = data.indexOf(0, start);
        if (end < 0) {
          if (start < data.length) parts.push(data.subarray(start));
          return;
        }
        // Decoded only when whole: a character of several bytes may be split between two chunks.
        const text = Buffer.concat([...parts, data.subarray(start, end)]).toString();
        parts = [];
        start = end + 1;
        this.#take(JSON.parse(text) as Message);
      }
    });
    input.on('close', () => this.close());
    input.on('error', () => this.close());
    output.on('error', () => this.close()); // the browser ended while we wrote
  }

  send: ProtocolSession['send'] = (method, params) => this.#send('', method, params);

  on: ProtocolSession['on'] = (event, listener) => this.#listen('', event, listener);

  async attach(targetId: string): Promise<TargetSession> {
    const { sessionId } = await this.send('Target.attachToTarget', { targetId, flatten: true });
    return this.session(sessionId, targetId);
  }

  /** For a session that the browser opened by itself, as asked. */
  session(sessionId: string, targetId: string): TargetSession {
    this.#sessions.add(sessionId);
    const sessions = this.#sessions;
    return {
      targetId,
      sessionId,
      // A getter, so that the answer follows the set after this object was handed out.
      get closed() {
        return !sessions.has(sessionId);
      },
      send: (method, params) => this.#send(sessionId, method, params),
      on: (event, listener) => this.#listen(sessionId, event, listener),
      onAny: (listener) => this.#listen(sessionId, ANY, listener),
      onClosed: (listener) => this.#listen(sessionId, 'closed', listener),
      detach: async () => {
        // The id is not removed here. That happens in `#take`, when the browser reports the
        // session as detached.
        if (this.#sessions.has(sessionId)) await this.send('Target.detachFromTarget', { sessionId });
      },
    };
  }

  /** Fails every open call: the other end is gone. */
  close(): void {
    if (!this.#open) return;
    // Set before anything is told, so that a `closed` listener that sends again is refused at once
    // and leaves no call waiting for ever.
    this.#open = false;
    // Sessions end first, with their own calls and `closed` listeners. What still waits afterwards
    // was sent to the browser itself.
    for (const sessionId of this.#sessions) this.#endSession(sessionId);
    this.#fail(() => true, 'the browser has ended');
  }

  #send<M extends Method>(
    sessionId: string,
    method: M,
    params?: Protocol.CommandParameters[M],
  ): Promise<Protocol.CommandReturnValues[M]> {
    return new Promise((resolve, reject) => {
      if (!this.#open) return reject(new CodedError('browser-gone', `${method}: the browser has ended`));
      if (sessionId && !this.#sessions.has(sessionId))
        return reject(new CodedError('page-gone', `${method}: the page has closed`));
      const id = ++this.#lastId;
      this.#waiting.set(id, { sessionId, method, resolve, reject });
      // `undefined` makes JSON.stringify drop the field, so a command to the browser names no
      // session. JSON escapes a zero byte within strings, so the one at the end is the only one.
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId: sessionId || undefined })}\0`);
    });
  }

  #listen(sessionId: string, event: string, listener: (...values: never[]) => void): Off {
    const key = sessionId + event;
    const set = this.#listeners.get(key) ?? new Set();
    // A set: the same function added twice for one event is called once, and either `Off` removes
    // it.
    this.#listeners.set(key, set.add(listener));
    return () => void set.delete(listener);
  }

  #take(message: Message): void {
    if (message.id === undefined) {
      const { method = '', params, sessionId = '' } = message;
      this.#fire(sessionId + method, params);
      if (sessionId) this.#fire(sessionId + ANY, method, params);
      // The session that ended is named in the params, not by the message's own `sessionId`. It
      // ends after the listeners have heard the event.
      if (method === 'Target.detachedFromTarget') this.#endSession((params as { sessionId: string }).sessionId);
      return;
    }
    const call = this.#waiting.get(message.id);
    if (!call) return; // failed already, when its session ended
    this.#waiting.delete(message.id);
    if (message.error) call.reject(new CodedError('protocol-error', `${call.method}: ${message.error.message}`));
    else call.resolve(message.result as never);
  }

  #fire(key: string, ...values: unknown[]): void {
    // Goes over a copy, so listeners may add or remove others meanwhile. One removed during the
    // round still gets this event.
    for (const listener of [...(this.#listeners.get(key) ?? [])]) {
      try {
        listener(...(values as never[]));
      } catch (error) {
        queueMicrotask(() => {
          throw error; // a fault of one listener must not cost the others their event
        });
      }
    }
  }

  #endSession(sessionId: string): void {
    // Only the first call for an id goes on. With the id gone, `closed` is already true when the
    // listeners below hear of it, and their keys are dropped last, or nobody would be told.
    if (!this.#sessions.delete(sessionId)) return;
    this.#fail((call) => call.sessionId === sessionId, 'the page has closed');
    this.#fire(`${sessionId}closed`);
    for (const key of this.#listeners.keys()) if (key.startsWith(sessionId)) this.#listeners.delete(key);
  }

  #fail(concerns: (call: Waiting) => boolean, reason: string): void {
    for (const [id, call] of this.#waiting) {
      if (!concerns(call)) continue;
      this.#waiting.delete(id);
      call.reject(new CodedError(call.sessionId ? 'page-gone' : 'browser-gone', `${call.method}: ${reason}`));
    }
  }
}
