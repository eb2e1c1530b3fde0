/**
 * Words what is announced after an upgrade and when a routine wakes. The plural phrase fits into
 * {markerSummary}: with a count of 3 the body speaks of "a new version of 3 documents".
 */
export default {
  'be_boot.upgradeNotificationTitle': 'New versions of your documents',
  'be_boot.upgradeNotificationBody':
    'Qor brought a new version of {markerSummary}. Your own text was kept. Choose in the settings what to do with it.',
  'be_boot.upgradeMarkersPlural': '{count} documents',
  'be_boot.routineWakeNote': 'Routine "{title}": {prompt}',
  'be_boot.routineNotificationFallbackTitle': 'Routine',
};
