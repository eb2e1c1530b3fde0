/**
 * Labels the attach button, with a reason when it is disabled.
 */
export default {
  'inputActionBar.attachEnabled': 'Attach files',
  'inputActionBar.attachDisabledLimit': 'No more files fit into this message',
  'inputActionBar.attachDisabledNoApiKey': 'Add an API key to attach files',
};
