/**
 * Fills the goal panel: a state fragment fits {state} in the title, so a paused goal reads "Goal:
 * {goal} (paused)". The action labels pause, resume, extend or dismiss it.
 */
export default {
  'sessionGoalPanel.panelTitle': 'Goal: {goal} ({state})',
  'sessionGoalPanel.stateRunning': 'working on it',
  'sessionGoalPanel.statePaused': 'paused',
  'sessionGoalPanel.stateCeiling': 'waiting for you after the agreed rounds',
  'sessionGoalPanel.stateComplete': 'reached',
  'sessionGoalPanel.actionStop': 'Pause the goal',
  'sessionGoalPanel.actionResume': 'Resume the goal',
  'sessionGoalPanel.actionContinue': 'Go on with more rounds',
  'sessionGoalPanel.actionDismiss': 'Dismiss the goal',
};
