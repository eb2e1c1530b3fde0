// Parsers of records that cross a process boundary: what they answer is a fresh copy that holds the named fields alone.
// One of another shape, or with a field that is not named, is nothing.
import { isRecord } from './is-record.ts';

/**
 * undefined is the one sign of refusal, so a parser can answer null, false, 0 or '' as a valid
 * value.
 */
export type Parser<T> = (value: unknown) => T | undefined;

/**
 * Optional fields need a parser too. undefined is taken out of their type because a parser could
 * not tell it from a refusal.
 */
type Fields<T> = { readonly [K in keyof T]-?: Parser<Exclude<T[K], undefined>> };
/**
 * An empty object fits `Pick<T, K>` only if K may be missing, which is how the optional keys are
 * found.
 */
type OptionalKeys<T> = { [K in keyof T]-?: object extends Pick<T, K> ? K : never }[keyof T];

/**
 * The second argument is demanded when T has optional keys and forbidden when it has none. The
 * type does not check that the list is complete: an optional key left out of it is required at run
 * time.
 */
export function recordOf<T extends object>(
  fields: Fields<T>,
  ...[optional]: [OptionalKeys<T>] extends [never] ? [] : [optional: readonly OptionalKeys<T>[]]
): Parser<T> {
  const names = Object.keys(fields) as (keyof T & string)[];
  return (value) => {
    if (!isRecord(value) || Object.keys(value).some((key) => !(names as string[]).includes(key))) return undefined;
    const copy: Partial<T> = {};
    for (const name of names) {
      // Only own properties count, so a value inherited from a prototype is treated as missing.
      const given = Object.hasOwn(value, name) ? value[name] : undefined;
      // A missing optional field gets no key in the copy. null is not missing and still goes to
      // the field's parser.
      if (given === undefined && (optional as readonly string[] | undefined)?.includes(name)) continue;
      const parsed = given === undefined ? undefined : fields[name](given);
      if (parsed === undefined) return undefined;
      copy[name] = parsed;
    }
    return copy as T;
  };
}

/** For callers outside, who know nothing as null. */
export const orNothing =
  <T>(parse: Parser<T>) =>
  (value: unknown): T | null =>
    parse(value) ?? null;

export const listOf =
  <T>(item: Parser<T>, limit = Infinity): Parser<T[]> =>
  (value) => {
    if (!Array.isArray(value) || value.length > limit) return undefined;
    // Array.from visits holes as undefined, where map would skip them. One refused item refuses
    // the whole list: `[true, 'x']` read with flag becomes `[true, undefined]` and then undefined.
    const items = Array.from(value as unknown[], item);
    return items.includes(undefined) ? undefined : (items as T[]);
  };

export const oneOf =
  <const T extends string | boolean>(...values: readonly T[]): Parser<T> =>
  (value) =>
    values.find((one) => one === value);

export const orNull =
  <T>(parse: Parser<T>): Parser<T | null> =>
  (value) =>
    value === null ? null : parse(value);

export const when =
  <T>(test: (value: unknown) => value is T): Parser<T> =>
  (value) =>
    test(value) ? value : undefined;

export const text: Parser<string> = (value) => (typeof value === 'string' ? value : undefined);
/**
 * The empty string is falsy and becomes undefined; a string of spaces passes.
 */
export const filledText: Parser<string> = (value) => text(value) || undefined;
export const textUpTo =
  (limit: number): Parser<string> =>
  (value) =>
    typeof value === 'string' && value.length <= limit ? value : undefined;
export const flag: Parser<boolean> = (value) => (typeof value === 'boolean' ? value : undefined);
/**
 * Number.isFinite converts nothing, so '5' is refused along with NaN and the infinities. Both
 * bounds are included.
 */
export const numberFrom =
  (low: number, high: number): Parser<number> =>
  (value) =>
    Number.isFinite(value) && (value as number) >= low && (value as number) <= high ? (value as number) : undefined;
