export default {
  'sandboxPolicy.scanNarrowed': 'Commands cannot write in {removed}: {reason}. They can write in {roots}.',
  'sandboxPolicy.noWriteRoots': 'no folder of yours',
  'sandboxPolicy.holdsHome': "it holds the user's home folder",
  'sandboxPolicy.holdsSecrets': 'it is a place of secrets',
  'sandboxPolicy.tooLarge':
    'The sandbox cannot protect so many places at once. Open a smaller folder, or run the command outside the sandbox.',
  'sandboxPolicy.terminalChanged':
    'Files that the sandbox of this terminal protects were replaced since it was opened. It was closed; run the command again in a new one.',
};
