// Whoever holds a request back until its last check must have its body whole: a stream could fail, or grow, after the
// credentials have left.
const MAX_BODY_BYTES = 16 * 1024 * 1024;

export async function bufferRequestBody(
  url: string | URL | Request,
  init: RequestInit | undefined,
): Promise<RequestInit | undefined> {
  if (init?.body === undefined || init.body === null) return init;
  const { signal } = init;
  const { headers, body } = new Request(url, { ...init, signal: undefined, duplex: 'half' } as RequestInit);
  if (!body) return { ...init, headers, body: new Uint8Array() };

  const reader = body.getReader();
  const cancel = () => void reader.cancel(signal?.reason).catch(() => undefined);
  signal?.addEventListener('abort', cancel, { once: true });
  const chunks: Uint8Array[] = [];
  let length = 0;
  let isWhole = false;
  try {
    while (!isWhole) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      signal?.throwIfAborted();
      isWhole = done;
      if (!value) continue;
      length += value.byteLength;
      if (length > MAX_BODY_BYTES) throw new TypeError('hostFetch body exceeds 16 MiB');
      chunks.push(value);
    }
  } finally {
    signal?.removeEventListener('abort', cancel);
    if (!isWhole) cancel();
  }
  return { ...init, headers, body: Buffer.concat(chunks, length) };
}
