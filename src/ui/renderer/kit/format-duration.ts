/*
 * Writes a duration in the largest units that fit, with unit names by locale: tenths of a second
 * below a minute, minutes and seconds below an hour, then hours and minutes.
 */
import type { Locale } from '../../../i18n/locale.ts';

export interface DurationUnits {
  hour: string;
  minute: string;
  second: string;
}

const ENGLISH: DurationUnits = { hour: 'h', minute: 'm', second: 's' };
const KOREAN: DurationUnits = { hour: '시간', minute: '분', second: '초' };

export const durationUnits = (locale: Locale): DurationUnits => (locale === 'ko' ? KOREAN : ENGLISH);

// Rounds before it splits: 119.97 seconds are two minutes, not one minute and sixty seconds.
export function formatDuration(ms: number | undefined, { hour, minute, second }: DurationUnits = ENGLISH): string {
  if (ms === undefined || !Number.isFinite(ms) || ms <= 0) return `0${second}`;
  if (ms < 100) return `<0.1${second}`;
  // From here the branches compare rounded tenths, so 59,980 ms becomes 600 tenths and reads "1m
  // 0s", not "60.0s".
  const tenths = Math.round(ms / 100);
  if (tenths < 600) return `${(tenths / 10).toFixed(1)}${second}`;
  if (tenths < 36_000) {
    // 125,500 ms is 1,255 tenths: two minutes and 5.5 seconds.
    const rest = (tenths % 600) / 10;
    return `${Math.floor(tenths / 600)}${minute} ${Number.isInteger(rest) ? rest : rest.toFixed(1)}${second}`;
  }
  // Rounds to whole minutes before splitting: 7,199,000 ms gives 120, hence "2h 00m".
  const minutes = Math.round(ms / 60_000);
  return `${Math.floor(minutes / 60)}${hour} ${String(minutes % 60).padStart(2, '0')}${minute}`;
}
