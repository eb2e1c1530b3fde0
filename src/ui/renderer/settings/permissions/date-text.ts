/**
 * Formats a time string in the viewer's own time zone, worded for the locale.
 */
export const dateText = (time: string, locale: string): string =>
  new Date(time).toLocaleString(locale, { dateStyle: 'medium', timeStyle: 'short' });
