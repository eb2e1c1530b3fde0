/**
 * English labels for an agent's states; 'exited' is shown as "Stopped".
 */
export default {
  'agentStatus.working': 'Working',
  'agentStatus.blocked': 'Blocked',
  'agentStatus.error': 'Error',
  'agentStatus.exited': 'Stopped',
};
