// A stream that has something to await before it begins. Once it has begun its events come straight from the source:
// a generator that only passes them on would cost every delta three turns of the event loop's queue.
export function streamFrom<T>(start: () => Promise<AsyncIterable<T>>): AsyncIterable<T> {
  return {
    [Symbol.asyncIterator]() {
      let source: AsyncIterator<T> | undefined;
      let opening: Promise<AsyncIterator<T>> | undefined;
      const open = async () => (source = (await start())[Symbol.asyncIterator]());
      return {
        next: () => (source ? source.next() : (opening ??= open()).then((opened) => opened.next())),
        async return() {
          const opened = source ?? (await opening?.catch(() => undefined));
          await opened?.return?.();
          return { done: true, value: undefined };
        },
      };
    },
  };
}
