/**
 * Short relative times; the unit letter sits directly behind {count}, giving "5m ago".
 */
export default {
  'sidebar.justNow': 'just now',
  'sidebar.minutesAgo': '{count}m ago',
  'sidebar.hoursAgo': '{count}h ago',
  'sidebar.daysAgo': '{count}d ago',
};
