/*
 * Turns timestamps into text: an age in words through a set of labels, or a clock time or date in
 * the system's format. The relative form rounds down at every step and uses the largest unit that
 * reaches one.
 */
import type { Translate } from '../../i18n/runtime.ts';

/**
 * A number is in milliseconds since the epoch; a string is whatever Date can parse.
 */
export type Timestamp = string | number;

export interface RelativeTimeLabels {
  justNow(): string;
  /**
   * Optional: without it, an age under a minute reads as justNow.
   */
  secondsAgo?(seconds: number): string;
  minutesAgo(minutes: number): string;
  hoursAgo(hours: number): string;
  daysAgo(days: number): string;
}

export function formatRelativeTimeWith(timestamp: Timestamp, labels: RelativeTimeLabels): string {
  const time = new Date(timestamp).getTime();
  // A text that is no date gives NaN here and so an empty string.
  if (!Number.isFinite(time)) return '';
  const seconds = Math.floor((Date.now() - time) / 1000);
  if (seconds < 0) return labels.justNow(); // clocks differ
  if (seconds < 60) return labels.secondsAgo?.(seconds) ?? labels.justNow();
  const minutes = Math.floor(seconds / 60);
  if (minutes < 60) return labels.minutesAgo(minutes);
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return labels.hoursAgo(hours);
  // Days are the largest unit, so 400 days stay 400 days.
  return labels.daysAgo(Math.floor(hours / 24));
}

/**
 * Passes no secondsAgo, so the first minute reads as just now.
 */
export function formatRelativeTime(timestamp: Timestamp, t: Translate): string {
  return formatRelativeTimeWith(timestamp, {
    justNow: () => t('sidebar.justNow'),
    minutesAgo: (count) => t('sidebar.minutesAgo', { count }),
    hoursAgo: (count) => t('sidebar.hoursAgo', { count }),
    daysAgo: (count) => t('sidebar.daysAgo', { count }),
  });
}

// Dates and times follow the region of the system, not the language of the interface.
export function formatClockTime(timestamp: Timestamp): string {
  return new Date(timestamp).toLocaleTimeString(undefined, { timeStyle: 'short' });
}

export function formatDateTime(timestamp: Timestamp): string {
  return new Date(timestamp).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}

/**
 * Gives the zone's IANA name, such as Europe/Paris.
 */
export function systemTimeZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}
