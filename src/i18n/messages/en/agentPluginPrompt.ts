/**
 * English texts for filling in and sending a prompt template, with separate wording for plugins
 * and Extensions. Translations must keep `{name}` and `{package}`.
 */
export default {
  'agentPluginPrompt.argsTitle': 'Run {name}',
  'agentPluginPrompt.argsDescription': 'Enter text for the template from {package}.',
  'agentPluginPrompt.extensionArgsDescription': 'Enter text for the template from the {package} Extension.',
  'agentPluginPrompt.argsLabel': 'Template text',
  'agentPluginPrompt.send': 'Send',
  'agentPluginPrompt.failed': 'Could not run the plugin prompt.',
  'agentPluginPrompt.extensionFailed': 'Could not run the Extension prompt.',
};
