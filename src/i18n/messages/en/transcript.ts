/**
 * Texts for the transcript: jumping to the end, with a variant for new text below, the user's
 * answered or skipped questions, and a search whose position reads like "2 of 7".
 */
export default {
  'transcript.toEnd': 'To the end',
  'transcript.toEndWithNews': 'To the end, new text below',
  'transcript.answers': 'Your answers',
  'transcript.answersDismissed': 'You skipped the questions',
  'transcript.searchLabel': 'Search in this conversation',
  'transcript.searchCount': '{current} of {total}',
  'transcript.searchNothing': 'No matches',
  'transcript.searchPrevious': 'Previous match',
  'transcript.searchNext': 'Next match',
  'transcript.searchCase': 'Match case',
  'transcript.searchClose': 'Close search',
};
