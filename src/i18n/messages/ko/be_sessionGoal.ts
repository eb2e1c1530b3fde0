/**
 * Describes the goal tool in Korean for the model; complete, pause and resume stay in English as
 * the literal status values.
 */
export default {
  'be_sessionGoal.goalDesc': '이루어졌는지 판단할 수 있게 적은 목표입니다. 이전 목표를 대신합니다.',
  'be_sessionGoal.statusDesc':
    '목표를 이루고 확인했으면 complete, 사용자를 기다리려면 pause, 다시 계속하려면 resume입니다.',
  'be_sessionGoal.toolDescription':
    '이 대화의 목표를 정하거나 조정합니다. 목표가 진행 중이면 그 일을 계속할 차례가 더 주어집니다. 사용자가 목표를 향한 작업을 요청했을 때만 정하십시오.',
};
