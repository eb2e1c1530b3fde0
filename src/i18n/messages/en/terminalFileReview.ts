/**
 * Texts for reviewing agent-written files that terminal commands used. The list is derived from
 * the names in a command and the scripts it runs, so the advisory warns that it may be incomplete;
 * a diff also needs the earlier content, which can be unknown.
 */
export default {
  'terminalFileReview.annotation': 'Ran files that an agent wrote: {files}',
  'terminalFileReview.viewChanges': 'view changes',
  'terminalFileReview.changed': 'Agent files used: {count}',
  'terminalFileReview.refreshFailed': 'The list of files could not be renewed.',
  'terminalFileReview.viewCaption': 'Files that an agent wrote and “{command}” used',
  'terminalFileReview.viewCaptionNone': 'No command has used a file that an agent wrote.',
  'terminalFileReview.advisory':
    'Found from what each command names and from the scripts it runs. Other files may have been used too.',
  'terminalFileReview.diffUnavailable': 'What the file held before is not known any more.',
  'terminalFileReview.backToTerminal': 'Back to terminal',
  'terminalFileReview.tab': 'Changes',
};
