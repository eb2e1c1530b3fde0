/**
 * Explains why a shell command was refused and, for most refusals, what to do instead. The reasons
 * have no slots, so the offending part of the command is not quoted. They also end without a full
 * stop, unlike most messages of this catalogue.
 */
export default {
  'be_bashAstValidator.ifsInjection': 'Commands that use IFS are not run. Write the words themselves',
  'be_bashAstValidator.braceExpansion': 'Braces that stand for several words are not run. Write out each word',
  'be_bashAstValidator.sudoEscalation': 'Commands are not run with the rights of another user',
  'be_bashAstValidator.evalUntrusted': 'eval is not run. Write the command itself',
  'be_bashAstValidator.rmRfRoot':
    'The whole disk, a home folder, or a pattern is not deleted at once. Name what is to go',
  'be_bashAstValidator.curlPipeSh':
    'What a shell reads from a pipe cannot be checked. Save it to a file, and read it first',
};
