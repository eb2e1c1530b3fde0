/**
 * Marks where a chat resumed from a summary of {preambleChars} characters.
 */
export default {
  'sessionResumeDivider.resumeLabel': '{preambleChars}자 요약에서 이어짐',
};
