/**
 * Offers starter tasks as pairs of a title and a prompt. The research, fix and plan prompts end in
 * a colon and a space so that the user's own topic can follow directly; trimming that space would
 * glue the words together. The explain prompt is complete as it stands.
 */
export default {
  'suggestedTasks.heading': 'To begin with',
  'suggestedTasks.loading': 'Loading suggestions',
  'suggestedTasks.error': 'The suggestions could not be loaded.',
  'suggestedTasks.retry': 'Try again',
  'suggestedTasks.explainTitle': 'Explain this project',
  'suggestedTasks.explainPrompt':
    'Look through this project and explain how it is built: its parts, how they work together, and where I should start reading.',
  'suggestedTasks.researchTitle': 'Research a topic on the web',
  'suggestedTasks.researchPrompt':
    'Research this topic on the web, compare what several sources say, and give me a short summary with links: ',
  'suggestedTasks.fixTitle': 'Find and fix a problem',
  'suggestedTasks.fixPrompt': 'Find the cause of this problem, fix it, and show me that it is gone: ',
  'suggestedTasks.planTitle': 'Plan a larger change',
  'suggestedTasks.planPrompt':
    'Plan this change before doing anything: what has to be touched, in which order, and what could go wrong: ',
};
