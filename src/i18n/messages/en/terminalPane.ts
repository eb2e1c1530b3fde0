/**
 * Texts for a terminal pane shared by user and agent. After a takeover the agent cannot type until
 * the user hands the terminal back, which needs the line run or cleared and a waiting prompt.
 * {command} is shown both before the agent types and while it runs.
 */
export default {
  'terminalPane.host': 'This computer',
  'terminalPane.hostAbout': 'Runs as you, with all that your account may do.',
  'terminalPane.gone': 'This terminal is closed.',
  'terminalPane.ended': 'The shell has ended (exit code {code}).',
  'terminalPane.refused': 'The terminal could not start: {reason}',
  'terminalPane.startAgain': 'Start again',
  'terminalPane.close': 'Close',
  'terminalPane.agentTypes': 'The agent is about to type: {command}',
  'terminalPane.agentRuns': 'The agent runs: {command}',
  'terminalPane.takeOver': 'Take over',
  'terminalPane.stop': 'Stop',
  'terminalPane.takenOver': 'You have taken over. The agent cannot type here until you hand the terminal back.',
  'terminalPane.handBackNeedsPrompt':
    'Run or clear the line first, and wait for the prompt. Then hand the terminal back.',
  'terminalPane.handBack': 'Hand back',
};
