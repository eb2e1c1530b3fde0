/**
 * Titles the task list; its status keys keep in_progress with an underscore.
 */
export default {
  'sessionTasksPanel.panelTitle': '할 일',
  'sessionTasksPanel.dismissTitle': '완료한 할 일 지우기',
  'sessionTasksPanel.status.pending': '예정',
  'sessionTasksPanel.status.in_progress': '진행 중',
  'sessionTasksPanel.status.completed': '완료',
};
