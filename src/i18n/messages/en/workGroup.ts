/**
 * Titles a group of work steps; singular and plural counts have separate keys.
 */
export default {
  'workGroup.working': 'Working',
  'workGroup.completedWithDuration': 'Worked for {duration}',
  'workGroup.completed': 'Worked',
  'workGroup.work': 'Work',
  'workGroup.stepCount': '{count} steps',
  'workGroup.stepCountOne': '{count} step',
};
