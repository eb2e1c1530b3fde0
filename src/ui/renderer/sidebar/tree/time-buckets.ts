// The sections of a list by time. Days begin at midnight where the user is.

export type TimeBucket = 'pinned' | 'today' | 'yesterday' | 'week' | 'month' | `${number}-${number}`;

const DAY_MS = 86_400_000;

export function timeBucket(at: number, now: number): TimeBucket {
  const today = new Date(now).setHours(0, 0, 0, 0);
  // Days, not hours: a day at the change of the clocks is shorter or longer.
  const days = Math.round((today - new Date(at).setHours(0, 0, 0, 0)) / DAY_MS);
  if (days <= 0) return 'today';
  if (days === 1) return 'yesterday';
  if (days <= 7) return 'week';
  if (days <= 30) return 'month';
  const date = new Date(at);
  return `${date.getFullYear()}-${date.getMonth() + 1}`;
}

export function bucketLabel(bucket: TimeBucket, t: (key: string) => string, locale: string, now: number): string {
  const [year, month] = bucket.split('-').map(Number);
  if (!year || !month) return t(`sidebar.bucket.${bucket}`);
  const thisYear = year === new Date(now).getFullYear();
  const format = new Intl.DateTimeFormat(locale, { month: 'long', ...(!thisYear && { year: 'numeric' }) });
  return format.format(new Date(year, month - 1));
}
