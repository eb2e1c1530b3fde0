/**
 * Labels the choice that leaves the model at its default.
 */
export default {
  'llmTab.cliDefaultModel': 'Default model',
};
