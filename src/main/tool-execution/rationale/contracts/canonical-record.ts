import { canonicalStringify } from '../../../../shared/canonical-json.ts';
import { sha256Hex } from '../../../files/digest.ts';

// What was approved and what runs are compared by the texts of their records. So a record may hold nothing that such a
// text leaves out or writes like something else: no getters, no dates, no holes, no minus zero.

interface CanonicalLimits {
  readonly maxNodes: number;
  readonly maxDepth: number;
  readonly maxBytes: number;
}

/** The depth stays below that at which the canonical text stops looking into a value. */
const RECORD_LIMITS: CanonicalLimits = { maxNodes: 100_000, maxDepth: 64, maxBytes: 1024 * 1024 };

/** Later records hold an input again, deeper and up to four times: one that is sealed at all fits into all of them. */
export const INPUT_LIMITS: CanonicalLimits = { maxNodes: 20_000, maxDepth: 56, maxBytes: 128 * 1024 };

export function assertCanonicalJson(value: unknown, label: string, limits = RECORD_LIMITS): void {
  const seen = new Set<object>();
  let nodes = 0;
  const fail = (where: string, what: string): never => {
    throw new TypeError(`${where} ${what}`);
  };
  const visit = (node: unknown, path: string, depth: number): void => {
    nodes += 1;
    if (nodes > limits.maxNodes) fail(label, 'exceeds canonical JSON node limit');
    if (depth > limits.maxDepth) fail(label, 'exceeds canonical JSON depth limit');
    if (node === null || typeof node === 'string' || typeof node === 'boolean') return;
    if (typeof node === 'number') {
      if (!Number.isFinite(node) || Object.is(node, -0)) fail(path, 'must be a finite canonical JSON number');
      return;
    }
    if (typeof node !== 'object') return fail(path, 'is not canonical JSON');
    if (seen.has(node)) fail(path, 'contains a cycle or shared object reference');
    seen.add(node);

    const isList = Array.isArray(node);
    const prototype: unknown = Object.getPrototypeOf(node);
    const keys = Reflect.ownKeys(node);
    if (isList) {
      const isDense = keys.length === node.length + 1 && keys.every((key, i) => i === node.length || key === `${i}`);
      if (!isDense) fail(path, 'must be a dense JSON array without extra properties');
      if (prototype !== Array.prototype) fail(path, 'must use the intrinsic Array prototype');
      keys.pop(); // its length
    } else {
      if (prototype !== Object.prototype && prototype !== null) fail(path, 'must use a plain object prototype');
      if (keys.some((key) => typeof key !== 'string')) fail(path, 'must not contain symbol keys');
    }
    for (const key of keys as string[]) {
      const inner = isList ? `${path}[${key}]` : `${path}.${key}`;
      const member = Object.getOwnPropertyDescriptor(node, key)!;
      if (!member.enumerable || !('value' in member)) fail(inner, 'must be an enumerable data property');
      visit(member.value, inner, depth + 1);
    }
  };
  visit(value, label, 0);
  if (Buffer.byteLength(canonicalStringify(value)) > limits.maxBytes) fail(label, 'exceeds canonical JSON byte limit');
}

export function isCanonicalJson(value: unknown): boolean {
  try {
    assertCanonicalJson(value, 'record');
    return true;
  } catch {
    return false;
  }
}

export function canonicalCopy<T>(value: T, label: string, limits = RECORD_LIMITS): T {
  assertCanonicalJson(value, label, limits);
  return frozenCopy(value);
}

const copies = new WeakSet<object>();

/** Shares nothing with the records that it was put together from. Members without a value are left out. */
export const frozenCopy = <T>(record: T): T =>
  JSON.parse(JSON.stringify(record), (_key, member: unknown) => {
    if (typeof member === 'object' && member !== null) copies.add(Object.freeze(member));
    return member;
  }) as T;

/** Such a record never changes, so what was found out about it once holds for good. */
export const isFrozenCopy = (record: object): boolean => copies.has(record);

export const digestOf = (value: unknown): string => sha256Hex(canonicalStringify(value));
