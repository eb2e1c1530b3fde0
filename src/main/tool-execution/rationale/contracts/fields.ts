/*
 * Supplies the member checks from which the record shapes are built, and `hasShape`, which applies
 * such a shape to an unknown value. The checks answer true or false; the text assertion and the
 * string-list reader throw a TypeError that carries the caller's label.
 */
import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import { UUID_PATTERN } from '../../../../shared/uuid.ts';
import { SHA256_HEX_PATTERN } from '../../../files/digest.ts';
import { canonicalCopy, isCanonicalJson } from './canonical-record.ts';
import { RATIONALE_CONTRACT_VERSION } from './records.ts';

// The forms that the members of all these records have.

/** Stands for the targets of a call that names none. */
export const NO_TARGET = 'qor:no-target';

type Check = (value: unknown) => boolean;
/** Names every member, so that none can be forgotten. */
export type Shape<T> = { readonly [Member in keyof T]-?: Check };

/** Exactly these members, each in its form. */
export function hasShape<T extends object>(value: unknown, shape: Shape<T>): value is T {
  // The order counts. Once the value is known to be canonical JSON, reading its members runs no
  // getter, and once its keys match, no check meets a member that is missing.
  return (
    isCanonicalJson(value) &&
    isRecord(value) &&
    hasExactKeys(value, Object.keys(shape)) &&
    Object.entries<Check>(shape).every(([member, check]) => check(value[member]))
  );
}

export const isOneOf =
  <T>(...allowed: readonly T[]) =>
  (value: unknown): value is T =>
    allowed.some((one) => one === value);

/**
 * The length is that of the untrimmed text in UTF-16 units, so 160 letters and one space fail
 * `isText(160)`.
 */
export const isText =
  (maxLength: number) =>
  (value: unknown): value is string =>
    typeof value === 'string' && value.trim() !== '' && value.length <= maxLength;

export const isCurrentVersion = isOneOf(RATIONALE_CONTRACT_VERSION);
export const isDigest = (value: unknown): boolean => typeof value === 'string' && SHA256_HEX_PATTERN.test(value);
export const isRationaleId = (value: unknown): boolean => typeof value === 'string' && UUID_PATTERN.test(value);
/**
 * Nothing is converted: '5' fails, while 0 and fractions pass.
 */
export const isTime = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0;
export const isBoolean = (value: unknown): value is boolean => typeof value === 'boolean';

/** One text for what looks the same, whatever system it was typed on. */
export const normalizedText = (text: string): string => text.normalize('NFC').replace(/\r\n?/g, '\n');

export function assertText(value: unknown, label: string, maxLength: number): asserts value is string {
  if (!isText(maxLength)(value)) throw new TypeError(`${label} exceeds its bounded text contract`);
}

export function boundedStringList(
  value: unknown,
  label: string,
  maxCount: number,
  maxLength: number,
  allowEmpty = false,
): readonly string[] {
  const refuse = (what: string) => new TypeError(`${label} ${what}`);
  if (!Array.isArray(value)) throw refuse('exceeds its bounded string-list contract');
  // The checks below read a frozen copy, and that copy is what the caller gets, so later changes
  // to the array passed in do not reach it.
  const list = canonicalCopy<unknown[]>(value, label);
  if (list.length > maxCount || (list.length === 0 && !allowEmpty) || !list.every(isText(maxLength))) {
    throw refuse('exceeds its bounded string-list contract');
  }
  // The sentinel alone passes; beside a real target, or given twice, it would contradict itself.
  if (list.length > 1 && list.includes(NO_TARGET)) throw refuse('unknown sentinel must be the sole value');
  return list as string[];
}
