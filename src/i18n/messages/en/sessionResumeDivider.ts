/**
 * Marks where a conversation resumes from a summary, giving the summary's length in characters.
 */
export default {
  'sessionResumeDivider.resumeLabel': 'Continues from a summary of {preambleChars} characters',
};
