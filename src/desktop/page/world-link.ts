// Joins a page's own world with the isolated one of its bridge, so that the bridge can give the page functions. The same
// code runs at both ends. They meet on an element that is in no document, which no script of the page ever sees.
type Encoded = { f?: number; o?: Record<string, Encoded>; v?: unknown };
interface Message {
  key?: string; // a global for the page
  f?: number; // a call of this function
  a?: Encoded[];
  r?: Encoded; // its answer
  p?: number; // or the promise of one
  done?: number; // a promise that has settled
  e?: string;
  drop?: number; // nobody holds this function any more
}
type AnyFunction = (...args: any[]) => any;

/** What is given under this name goes to the layer's own script in the page, not to the page. */
export const LAYER = '#layer';

export function linkWorlds(isPage: boolean, takeLayer?: (layer: any) => void): (name: string, value: unknown) => void {
  // Taken before the page's scripts run: what they replace later changes nothing here.
  // oxlint-disable-next-line typescript/unbound-method -- called with `apply`
  const dispatch = EventTarget.prototype.dispatchEvent;
  const { apply } = Reflect;
  const { getPrototypeOf, entries, fromEntries, values, defineProperty, prototype: plainPrototype } = Object;
  const PageEvent = CustomEvent;

  const ids = new Map<AnyFunction, number>();
  const functions = new Map<number, AnyFunction>();
  const promises = new Map<number, [(value: unknown) => void, (error: Error) => void]>();
  const early: Message[] = [];
  let port: EventTarget | undefined;
  let lastId = 0;
  let answer: Message | undefined;

  const post = (message: Message) =>
    // Without a prototype: the page could have put there what changes the message on its way.
    apply(dispatch, port, [
      new PageEvent(isPage ? 'in' : 'out', { __proto__: null, detail: message } as CustomEventInit),
    ]) as boolean;
  const send = (message: Message): void => {
    if (port) post(message);
    else early.push(message);
  };
  const forgotten = new FinalizationRegistry<number>((id) => send({ drop: id }));

  const isPlain = (value: unknown): value is Record<string, unknown> =>
    typeof value === 'object' && value !== null && getPrototypeOf(value) === plainPrototype;
  const holdsFunctions = (value: unknown): boolean =>
    typeof value === 'function' || (isPlain(value) && values(value).some(holdsFunctions));

  const register = (value: AnyFunction): number => {
    const id = ids.get(value) ?? ++lastId;
    ids.set(value, id);
    functions.set(id, value);
    return id;
  };
  const encode = (value: unknown): Encoded => {
    if (typeof value === 'function') return { f: register(value as AnyFunction) };
    if (!holdsFunctions(value)) return { v: value };
    return { o: fromEntries(entries(value as object).map(([name, part]) => [name, encode(part)])) };
  };
  const decode = ({ f, o, v }: Encoded = {}): unknown => {
    if (f) return remote(f);
    return o ? fromEntries(entries(o).map(([name, part]) => [name, decode(part)])) : v;
  };

  function remote(f: number): AnyFunction {
    const call = (...args: unknown[]) => {
      answer = { e: 'the bridge is closed' };
      send({ f, a: args.map(encode) });
      const { e, p, r } = answer; // events are delivered at once: the other end has answered by now
      if (e !== undefined) throw new Error(e);
      return p ? new Promise((resolve, reject) => promises.set(p, [resolve, reject])) : decode(r);
    };
    forgotten.register(call, f);
    return call;
  }

  const textOf = (error: unknown) => String((error as Error | undefined)?.message ?? error);

  function run(f: number, args: Encoded[]): void {
    try {
      const result: unknown = functions.get(f)?.(...args.map(decode));
      if (typeof (result as Promise<unknown> | undefined)?.then !== 'function') return send({ r: encode(result) });
      const done = ++lastId;
      send({ p: done });
      (result as Promise<unknown>).then(
        (value) => send({ done, r: encode(value) }),
        (error) => send({ done, e: textOf(error) }),
      );
    } catch (error) {
      send({ e: textOf(error) });
    }
  }

  function receive(event: Event): void {
    const message = (event as CustomEvent<Message>).detail;
    const { key, drop, done, f } = message;
    if (key && !isPage) return; // a page gives the bridge nothing, least of all other globals to work with
    if (key === LAYER) takeLayer?.(decode(message.r));
    else if (key) defineProperty(globalThis, key, { value: decode(message.r), enumerable: true });
    else if (drop) {
      const dropped = functions.get(drop);
      if (dropped) ids.delete(dropped);
      functions.delete(drop);
    } else if (done) {
      const [resolve, reject] = promises.get(done) ?? [];
      promises.delete(done);
      if (message.e !== undefined) reject?.(new Error(message.e));
      else resolve?.(decode(message.r));
    } else if (f) run(f, message.a ?? []);
    else answer = message;
  }

  const join = (found: EventTarget) => {
    port = found;
    port.addEventListener(isPage ? 'out' : 'in', receive);
    for (const message of early.splice(0)) post(message);
  };

  // Either script may run first: the page offers the port at once, and again when the bridge says hello.
  if (isPage) {
    const element = document.createElement('i');
    join(element);
    const offer = () =>
      !document.dispatchEvent(new MouseEvent('qor-port', { relatedTarget: element, cancelable: true }));
    if (!offer()) document.addEventListener('qor-hello', offer, { once: true });
  } else {
    const take = (event: Event) => {
      event.preventDefault();
      if ((event as MouseEvent).relatedTarget) join((event as MouseEvent).relatedTarget as EventTarget);
    };
    document.addEventListener('qor-port', take, { once: true });
    document.dispatchEvent(new Event('qor-hello'));
  }
  return (name, value) => send({ key: name, r: encode(value) });
}
