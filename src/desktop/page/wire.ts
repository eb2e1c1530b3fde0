// How values travel between the main process and a bridge: as JSON, with the few things that JSON loses marked.
// The same code runs on both sides.
const MARK = '$qor';

const ARRAYS = {
  ArrayBuffer: (bytes: Uint8Array<ArrayBuffer>) => bytes.buffer,
  Uint8Array: (bytes: Uint8Array<ArrayBuffer>) => bytes,
  Uint8ClampedArray: (bytes: Uint8Array<ArrayBuffer>) => new Uint8ClampedArray(bytes.buffer),
  Int16Array: (bytes: Uint8Array<ArrayBuffer>) => new Int16Array(bytes.buffer),
  Int32Array: (bytes: Uint8Array<ArrayBuffer>) => new Int32Array(bytes.buffer),
  Float32Array: (bytes: Uint8Array<ArrayBuffer>) => new Float32Array(bytes.buffer),
  Float64Array: (bytes: Uint8Array<ArrayBuffer>) => new Float64Array(bytes.buffer),
} as const;

// Node and the browser each have a fast way of their own.
interface Base64 {
  encode: (bytes: Uint8Array) => string;
  decode: (text: string) => Uint8Array<ArrayBuffer>;
}

export function createWire(base64: Base64) {
  function replace(this: Record<string, unknown>, key: string, value: unknown): unknown {
    const raw = this[key]; // before toJSON, which a Buffer has
    if (typeof raw === 'object' && raw !== null) {
      if (ArrayBuffer.isView(raw)) {
        const kind = Object.hasOwn(ARRAYS, raw.constructor.name) ? raw.constructor.name : 'Uint8Array';
        return { [MARK]: [kind, base64.encode(new Uint8Array(raw.buffer, raw.byteOffset, raw.byteLength))] };
      }
      if (raw instanceof ArrayBuffer) return { [MARK]: ['ArrayBuffer', base64.encode(new Uint8Array(raw))] };
      if (raw instanceof Date) return { [MARK]: ['Date', raw.getTime()] };
    }
    return value === undefined && Array.isArray(this) ? { [MARK]: ['undefined'] } : value;
  }

  const markOf = (value: unknown): unknown => (value as Record<string, unknown> | null | undefined)?.[MARK];

  function revive(this: unknown, _key: string, value: unknown): unknown {
    if (Array.isArray(value)) {
      // Here and not by answering undefined, which would leave a hole.
      value.forEach((item, at) => {
        const mark = markOf(item);
        if (Array.isArray(mark) && mark[0] === 'undefined') value[at] = undefined;
      });
      return value;
    }
    const mark = markOf(value);
    if (!Array.isArray(mark)) return value;
    const [kind, content] = mark as [string, unknown];
    if (kind === 'Date') return new Date(content as number);
    if (typeof content !== 'string' || !Object.hasOwn(ARRAYS, kind)) return value;
    return ARRAYS[kind as keyof typeof ARRAYS](base64.decode(content));
  }

  return {
    encode: (value: unknown): string => JSON.stringify(value, replace),
    decode: (text: string): unknown => JSON.parse(text, text.includes(`"${MARK}":`) ? revive : undefined),
  };
}
