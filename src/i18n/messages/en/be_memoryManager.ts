/**
 * Supplies titles and previews for conversations, refusals for goals, and starting texts for
 * memory documents. An empty conversation and one too long to preview get different texts, so
 * neither looks like the other. The bracketed placeholders are prompts to write something, not
 * remembered content.
 */
export default {
  'be_memoryManager.sessionTitleShort': 'Conversation {id}',
  'be_memoryManager.sessionTitleWithRoutine': 'Routine: {routineTitle}',
  'be_memoryManager.sessionPreviewEmpty': 'No messages yet',
  'be_memoryManager.sessionPreviewTooLarge': 'This conversation is too long for a preview',
  'be_memoryManager.goalEmpty': 'A goal needs a text.',
  'be_memoryManager.goalTooLong': 'A goal may have at most {max} characters.',
  'be_memoryManager.urgentMemoryPlaceholder': '(Write here what Qor should keep in mind at all times.)',
  'be_memoryManager.referencesPlaceholder': '(List here the places and documents that Qor should know.)',
};
