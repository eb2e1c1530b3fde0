import { isRecord } from '../is-record.ts';

// Every section is read in the same way: a stored member holds only if it passes its check, else the default does.
// Settings must load whatever a hand, an older release or a damaged disk left in the file.

/** Where a normaliser tells what it refused. Arguments fill the placeholders of the message. */
export type Warn = (message: string, ...values: unknown[]) => void;

type Check<T> = (value: unknown) => value is T;
type Checks<T> = { readonly [K in keyof T]?: Check<Exclude<T[K], undefined>> };

export const isFlag = (value: unknown): value is boolean => typeof value === 'boolean';
export const isText = (value: unknown): value is string => typeof value === 'string';

export const oneOf =
  <const T>(values: readonly T[]) =>
  (value: unknown): value is T =>
    values.some((candidate) => candidate === value);

export const textUpTo =
  (length: number) =>
  (value: unknown): value is string =>
    typeof value === 'string' && value.length <= length;

export function keepValid<T extends object>(defaults: T, stored: unknown, checks: Checks<T>): T {
  const result = { ...defaults };
  if (!isRecord(stored)) return result;
  for (const key of Object.keys(checks) as (keyof T & string)[]) {
    const value: unknown = Object.hasOwn(stored, key) ? stored[key] : undefined;
    if (value !== undefined && checks[key]?.(value)) result[key] = value as T[typeof key];
  }
  return result;
}
