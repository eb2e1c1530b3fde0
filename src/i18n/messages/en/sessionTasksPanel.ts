/**
 * Names the task panel and its states; the status keys end in the raw state, such as in_progress.
 */
export default {
  'sessionTasksPanel.panelTitle': 'Tasks',
  'sessionTasksPanel.dismissTitle': 'Clear finished tasks',
  'sessionTasksPanel.status.pending': 'To do',
  'sessionTasksPanel.status.in_progress': 'In progress',
  'sessionTasksPanel.status.completed': 'Done',
};
