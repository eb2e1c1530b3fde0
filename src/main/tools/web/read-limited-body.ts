/** No page that is worth reading is longer. */
export const MAX_BODY_BYTES = 5 * 1024 * 1024;

const tooLong = () => new Error(`Response exceeds the ${MAX_BODY_BYTES}-byte body limit.`);

/** The whole body, or an error as soon as it is known to be too long. */
export async function readLimitedBody(response: Response, signal?: AbortSignal): Promise<Uint8Array> {
  if (!response.body) return new Uint8Array();
  const reader = response.body.getReader() as ReadableStreamDefaultReader<Uint8Array>;
  // Not awaited, and its failure is swallowed, so it cannot hide the error being thrown.
  const cancel = (reason?: unknown) => void reader.cancel(reason).catch(() => undefined);
  const onAbort = () => cancel(signal?.reason);
  signal?.addEventListener('abort', onAbort, { once: true });
  let isWhole = false;
  try {
    signal?.throwIfAborted();
    // A missing length counts as 0 and an unreadable one as NaN; both pass, and the loop counts
    // for itself.
    if (Number(response.headers.get('content-length')) > MAX_BODY_BYTES) throw tooLong();
    const bytes = Buffer.allocUnsafe(MAX_BODY_BYTES);
    let length = 0;
    for (;;) {
      const { done, value } = await reader.read();
      // Cancelling ends a waiting read as done, so this has to come before that check, or a cut
      // body would count as whole.
      signal?.throwIfAborted();
      if (done) break;
      if (length + value.length > MAX_BODY_BYTES) throw tooLong();
      bytes.set(value, length);
      length += value.length;
    }
    isWhole = true;
    // Copies, where a Buffer's own slice would share the full 5 MiB.
    return Uint8Array.prototype.slice.call(bytes, 0, length);
  } finally {
    signal?.removeEventListener('abort', onAbort);
    if (!isWhole) cancel();
    reader.releaseLock();
  }
}
