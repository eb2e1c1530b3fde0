/**
 * Collects a response body into one buffer and gives up once it passes the cap. A declared length
 * is only an early way out: when it is absent or not a number, the chunks are still counted as
 * they arrive.
 */
const DOWNLOAD_CAP = 16_777_216;

/** The bytes of a download; what a server says about their number is believed only when it is too many. */
export async function readCappedCatalogBody(response: Response, signal: AbortSignal): Promise<Buffer> {
  const declared = Number(response.headers.get('content-length') ?? Number.NaN);
  if (Number.isFinite(declared) && declared > DOWNLOAD_CAP) {
    await response.body?.cancel();
    throw new Error(`response declares ${declared} bytes, over the ${DOWNLOAD_CAP}-byte cap`);
  }
  if (!response.body) throw new Error('response has no body');

  const reader = response.body.getReader();
  const cancel = () => void reader.cancel().catch(() => {});
  signal.addEventListener('abort', cancel, { once: true });
  const pieces: Uint8Array[] = [];
  let isWhole = false;
  try {
    for (let total = 0; ;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      // An abort cancels the reader, which ends a pending read as done; without this second check
      // a body cut short would be returned as whole.
      signal.throwIfAborted();
      if (done) {
        isWhole = true;
        return Buffer.concat(pieces);
      }
      total += value.byteLength;
      if (total > DOWNLOAD_CAP) throw new Error(`response exceeds the ${DOWNLOAD_CAP}-byte cap`);
      pieces.push(value);
    }
  } finally {
    signal.removeEventListener('abort', cancel);
    if (!isWhole) await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
}
