export default {
  'agentBrowser.controlling': 'Agent is controlling this tab',
};
