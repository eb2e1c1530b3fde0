/**
 * Teaches the model to keep a visible task list, with one action name per kind of change. Tasks
 * are numbered from 1, while 0 as the insertion point means the front: in a list of three, adding
 * after 1 puts the new tasks between the first and second. Since commas separate the tasks, a
 * comma within one reads as a boundary.
 */
export default {
  'be_sessionTasks.actionDesc':
    'create replaces the whole list, add inserts tasks, edit changes one, complete marks one as done, delete removes one, list shows all.',
  'be_sessionTasks.afterDesc':
    'For add: the number of the task behind which the new ones go. 0 is the front; absent is the end.',
  'be_sessionTasks.indexDesc': 'For edit, complete and delete: the number of the task, from 1.',
  'be_sessionTasks.statusDesc': 'For edit: in_progress for the task that you work on now.',
  'be_sessionTasks.stepsDesc': 'For create and add: the tasks, separated by commas.',
  'be_sessionTasks.textDesc': 'For edit: the new text of the task.',
  'be_sessionTasks.toolDescription':
    'Keep a short list of the steps of longer work. The user sees it above the composer. Create it when you begin something of several steps, mark the step that you work on, and complete each one when it is really done.',
};
