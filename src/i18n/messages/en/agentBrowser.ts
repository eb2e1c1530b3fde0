/**
 * English texts for a browser tab that an agent controls.
 */
export default {
  'agentBrowser.controlling': 'Agent is controlling this tab',
  'agentBrowser.resume': 'Resume',
  'agentBrowser.stop': 'Stop',
};
