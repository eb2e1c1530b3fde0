/**
 * Words the goal panel. The state texts fit the brackets of panelTitle: a paused goal "A" reads
 * "목표: A (일시 중지됨)".
 */
export default {
  'sessionGoalPanel.panelTitle': '목표: {goal} ({state})',
  'sessionGoalPanel.stateRunning': '진행 중',
  'sessionGoalPanel.statePaused': '일시 중지됨',
  'sessionGoalPanel.stateCeiling': '정한 횟수를 마치고 대기 중',
  'sessionGoalPanel.stateComplete': '달성함',
  'sessionGoalPanel.actionStop': '목표 일시 중지',
  'sessionGoalPanel.actionResume': '목표 재개',
  'sessionGoalPanel.actionContinue': '계속 진행',
  'sessionGoalPanel.actionDismiss': '목표 닫기',
};
