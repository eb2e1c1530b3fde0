/**
 * Explains what the command sandbox withheld and why. The lower-case entries are fragments: a
 * reason such as "it is a place of secrets" fits {reason} in scanNarrowed, and noWriteRoots fits
 * {roots}, so that "They can write in no folder of yours." reads as one sentence. They must
 * therefore stay without a capital or full stop. The quarantine text puts {moves} on its own lines
 * and names a script that restores the files.
 */
export default {
  'sandboxPolicy.scanNarrowed': 'Commands cannot write in {removed}: {reason}. They can write in {roots}.',
  'sandboxPolicy.noWriteRoots': 'no folder of yours',
  'sandboxPolicy.holdsHome': "it holds the user's home folder",
  'sandboxPolicy.holdsSecrets': 'it is a place of secrets',
  'sandboxPolicy.tooLarge':
    'The sandbox cannot protect so many places at once. Open a smaller folder, or run the command outside the sandbox.',
  'sandboxPolicy.terminalChanged':
    'Files that the sandbox of this terminal protects were replaced since it was opened. It was closed; run the command again in a new one.',
  'sandboxPolicy.scanEntryBudget': 'it holds more files than can be searched for repositories',
  'sandboxPolicy.obeyedByGit': 'git runs or obeys what lies in it',
  'sandboxPolicy.quarantined':
    'The command made or replaced files that git would obey outside the sandbox. They were moved away:\n{moves}\nIf they are yours, this puts them back: sh {script}',
  'sandboxPolicy.quarantineFailed':
    'Git would obey {path}, which a command in the sandbox made, and it could not be moved away: {reason}. Remove it before you use git there.',
  'sandboxPolicy.notChecked':
    'These folders could not be searched for repositories that the command made: {folders}. Look at them before you use git there.',
};
