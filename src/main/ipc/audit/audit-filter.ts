/*
 * Turns an unknown value from a page into a search filter with known fields, checked ranges and a
 * filled-in limit and offset. The checks end in one helper that throws a TypeError, so a caller
 * gets a complete filter or none. Days and day counts can also be parsed on their own, under the
 * same rules.
 */
import type { AuditSearchFilter } from '../../../contract/types/audit.ts';
import { dayKeyRange } from '../../../shared/day-key.ts';
import { isRecord } from '../../../shared/is-record.ts';

// What a search of the audit log may ask for. Anything else is a mistake of the page, and told to it.

const FIELDS = ['dateFrom', 'dateTo', 'type', 'textSearch', 'limit', 'offset'];
/**
 * Accepts kill_switch but not Turn, since capitals are excluded.
 */
const TYPE = /^[a-z][a-z0-9_:-]*$/;
const MAX_TYPE_CHARS = 64;
const MAX_TEXT_CHARS = 500;
const MAX_PAGE = 500;
const MAX_OFFSET = 100_000;
const MAX_DAYS = 3_650;

/**
 * The return type never lets the compiler narrow a value after the check that calls this.
 */
function refuse(message: string): never {
  throw new TypeError(message);
}

export function parseAuditFilter(value: unknown): AuditSearchFilter & { limit: number; offset: number } {
  if (!isRecord(value)) refuse('search filter must be an object');
  // An unknown field is refused instead of ignored, so a misspelt one cannot quietly widen the
  // search.
  const unknown = Object.keys(value).find((field) => !FIELDS.includes(field));
  if (unknown !== undefined) refuse(`unknown search field: ${unknown}`);
  // The defaults replace only undefined. A limit of null stays null and is refused further down.
  const { type, textSearch, limit = 100, offset = 0 } = value;
  const days = parseDays(value);
  if (type !== undefined && !(isShortText(type, MAX_TYPE_CHARS) && TYPE.test(type))) {
    refuse('type must be a lower-case name');
  }
  if (textSearch !== undefined && !isShortText(textSearch, MAX_TEXT_CHARS)) {
    refuse(`textSearch must be a text of at most ${MAX_TEXT_CHARS} characters`);
  }
  return {
    ...days,
    ...(type !== undefined && { type }),
    ...(textSearch !== undefined && { textSearch }),
    limit: wholeNumber('limit', limit, 1, MAX_PAGE),
    offset: wholeNumber('offset', offset, 0, MAX_OFFSET),
  };
}

/** Throws for a day that is none, by its name, and for days in the wrong order. */
export function parseDays(value: Readonly<Record<string, unknown>>): { dateFrom?: string; dateTo?: string } {
  const [dateFrom, dateTo] = ['dateFrom', 'dateTo'].map((field) => {
    const day = value[field];
    if (day === undefined || (typeof day === 'string' && dayKeyRange(day))) return day;
    return refuse(`${field} must be a day such as 2026-05-03`);
  });
  // Day keys run from year to day with fixed widths, so comparing them as text gives their order
  // in time: 2026-05-03 is greater than 2026-05-02.
  if (dateFrom && dateTo && dateFrom > dateTo) refuse('dateFrom must not be later than dateTo');
  return { ...(dateFrom && { dateFrom }), ...(dateTo && { dateTo }) };
}

export const dayCount = (value: unknown): number => wholeNumber('days', value, 0, MAX_DAYS);

const isShortText = (value: unknown, maxChars: number): value is string =>
  typeof value === 'string' && value.length <= maxChars;

/**
 * Both bounds are included, so a limit of 500 passes and 501 does not. Number.isInteger also turns
 * away 1.5, NaN and numbers given as text.
 */
function wholeNumber(name: string, value: unknown, min: number, max: number): number {
  const isFitting = Number.isInteger(value) && (value as number) >= min && (value as number) <= max;
  return isFitting ? (value as number) : refuse(`${name} must be a whole number from ${min} to ${max}`);
}
