// One text for one value, whatever the order of its keys: for fingerprints and for comparisons.
const MAX_DEPTH = 100;

export function canonicalStringify(value: unknown): string {
  return write(value, 0, new Set(), () => undefined);
}

/** Values that the text cannot show whole (too deep, dates, maps) count as different: equal texts would prove nothing. */
export function canonicalJsonEqual(a: unknown, b: unknown): boolean {
  let whole = true;
  const onLoss = () => {
    whole = false;
  };
  const text = write(a, 0, new Set(), onLoss);
  return whole && text === write(b, 0, new Set(), onLoss) && whole;
}

function write(value: unknown, depth: number, path: Set<object>, onLoss: () => void): string {
  if (depth > MAX_DEPTH) {
    onLoss();
    return '"[MaxDepth]"';
  }
  if (typeof value !== 'object' || value === null) return writeScalar(value);
  if (path.has(value)) return '"[Circular]"';

  path.add(value);
  const inner = (item: unknown) => write(item, depth + 1, path, onLoss);
  let text: string;
  if (Array.isArray(value)) {
    text = `[${Array.from(value, inner).join(',')}]`;
  } else {
    if (!isPlain(value)) onLoss();
    const members = Object.entries(value).filter(([, member]) => member !== undefined);
    members.sort(([a], [b]) => (a < b ? -1 : 1));
    text = `{${members.map(([key, member]) => `${JSON.stringify(key)}:${inner(member)}`).join(',')}}`;
  }
  path.delete(value);
  return text;
}

function writeScalar(value: unknown): string {
  return typeof value === 'bigint' ? 'null' : (JSON.stringify(value) ?? 'null');
}

function isPlain(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || Object.getPrototypeOf(prototype) === null;
}
