// A day is named "YYYY-MM-DD", so that days compare and sort as text. Files are dated by the UTC day; what a user sees
// as "today" is the day of the local calendar.
const DAY_KEY = /^\d{4}-\d{2}-\d{2}$/;
const DAY_MS = 86_400_000;

/** Milliseconds since 1970; an absent side is open. */
export interface InstantRange {
  start?: number;
  /** No longer part of the range. */
  end?: number;
}

export function utcDayKey(instant: Date | number): string {
  return new Date(instant).toISOString().slice(0, 10);
}

export function dayKeyOf(instant: Date | number): string {
  const date = new Date(instant);
  return utcDayKey(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()));
}

export function addDaysToDayKey(dayKey: string, days: number): string {
  return utcDayKey(Date.parse(dayKey) + days * DAY_MS);
}

/** From the first instant of `from` to the first instant after `to`, in local time; null when a key names no day. */
export function dayKeyRange(from?: string, to?: string): InstantRange | null {
  if (![from, to].every((key) => key === undefined || isDayKey(key))) return null;
  return {
    ...(from !== undefined && { start: startOfLocalDay(from) }),
    ...(to !== undefined && { end: startOfLocalDay(addDaysToDayKey(to, 1)) }),
  };
}

function isDayKey(key: string): boolean {
  const instant = DAY_KEY.test(key) ? Date.parse(key) : Number.NaN;
  return !Number.isNaN(instant) && utcDayKey(instant) === key;
}

function startOfLocalDay(dayKey: string): number {
  return Date.parse(`${dayKey}T00:00:00`);
}
