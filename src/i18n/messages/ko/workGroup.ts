/**
 * Words work progress; both step counts match, as Korean needs no plural.
 */
export default {
  'workGroup.working': '작업 중',
  'workGroup.completedWithDuration': '{duration} 동안 작업함',
  'workGroup.completed': '작업함',
  'workGroup.work': '작업',
  'workGroup.stepCount': '{count}단계',
  'workGroup.stepCountOne': '{count}단계',
};
