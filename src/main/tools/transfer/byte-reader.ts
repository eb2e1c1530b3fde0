import { TransferError } from './transfer-error.ts';

export const truncated = (): TransferError =>
  new TransferError('invalid-archive', 'Archive is truncated or lacks complete terminal blocks');

/** Takes a stream in the pieces that its reader asks for. */
export class ByteReader {
  readonly #source: AsyncIterator<Uint8Array>;
  #rest: Buffer = Buffer.alloc(0);

  constructor(source: AsyncIterable<Uint8Array>) {
    this.#source = source[Symbol.asyncIterator]();
  }

  /** Nothing at the end of the stream. An end within the piece is an error. */
  async take(length: number): Promise<Buffer | undefined> {
    const pieces: Buffer[] = [];
    for await (const piece of this.#pieces(length)) pieces.push(piece);
    const bytes = pieces.length === 1 ? pieces[0]! : Buffer.concat(pieces);
    if (bytes.length === length) return bytes;
    if (bytes.length > 0) throw truncated();
    return undefined;
  }

  async *stream(length: number): AsyncGenerator<Buffer, void> {
    let left = length;
    for await (const piece of this.#pieces(length)) {
      left -= piece.length;
      yield piece;
    }
    if (left > 0) throw truncated();
  }

  all(): AsyncGenerator<Buffer, void> {
    return this.#pieces(Infinity);
  }

  async *#pieces(length: number): AsyncGenerator<Buffer, void> {
    for (let left = length; left > 0;) {
      while (this.#rest.length === 0) {
        const { done, value } = await this.#source.next();
        if (done) return;
        this.#rest = Buffer.from(value.buffer, value.byteOffset, value.byteLength);
      }
      const piece = this.#rest.subarray(0, left);
      this.#rest = this.#rest.subarray(piece.length);
      left -= piece.length;
      yield piece;
    }
  }

  /** The stream is not read to its end. */
  async close(): Promise<void> {
    await this.#source.return?.();
  }
}
