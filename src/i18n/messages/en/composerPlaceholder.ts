/**
 * Chooses the empty input's hint by state: no API key, an answer streaming, or ready.
 */
export default {
  'composerPlaceholder.apiKeyMissing': 'Add an API key in the settings to start',
  'composerPlaceholder.streamingHint': 'Write the next message. {shortcut} sends it at once',
  'composerPlaceholder.defaultHint': 'Ask for anything, / for commands, @ for files, {pasteModifier}+V for images',
};
