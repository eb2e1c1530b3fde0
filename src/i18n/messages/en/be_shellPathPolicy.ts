/**
 * Suggests what to use in place of a refused shell command. The alternatives are phrases that fit
 * the {alt} slot: the search phrase gives "Use grep_files to search in files." They therefore
 * begin in lower case and have no full stop of their own.
 */
export default {
  'be_shellPathPolicy.altFind': 'glob_files to find files by name',
  'be_shellPathPolicy.altList': 'list_files to list a folder',
  'be_shellPathPolicy.altNarrow': 'the same command on a folder of the project',
  'be_shellPathPolicy.altSearch': 'grep_files to search in files',
  'be_shellPathPolicy.guidanceConditional': 'This works instead: {alt}.',
  'be_shellPathPolicy.guidanceNoAlt': 'Name the folders of the project that you need.',
  'be_shellPathPolicy.guidanceUnavailable': 'Nothing replaces this command here. Try {alt}.',
  'be_shellPathPolicy.guidanceWithAlt': 'Use {alt}.',
};
