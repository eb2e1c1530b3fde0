/**
 * Words elapsed time; a {count} of 3 gives "3분 전".
 */
export default {
  'sidebar.justNow': '방금 전',
  'sidebar.minutesAgo': '{count}분 전',
  'sidebar.hoursAgo': '{count}시간 전',
  'sidebar.daysAgo': '{count}일 전',
};
