/**
 * Holds the wording for exporting, deleting and automatically continuing a conversation. The
 * export lines are Markdown, a heading and list items, so their leading signs matter. Continuing
 * has two versions: the input carries the instructions and, after a blank line, the full {goal},
 * while the display shows only the round, such as "round 2 of 10".
 */
export default {
  'be_chatDomain.exportHeading': '# Conversation',
  'be_chatDomain.exportSessionLine': '- ID: {sessionId}',
  'be_chatDomain.exportTimeLine': '- Exported: {exportedAt}',
  'be_chatDomain.deleteTitle': 'Delete “{title}”?',
  'be_chatDomain.deleteDetail': 'The conversation and everything saved with it are removed. This cannot be undone.',
  'be_chatDomain.deleteConfirm': 'Delete',
  'be_chatDomain.deleteCancel': 'Cancel',
  'be_chatDomain.goalRevivalInput':
    'Go on working towards the goal of this conversation. This is round {round} of {ceiling}. When the goal is reached, mark it as complete; when only the user can help, say what you need and pause it.\n\n{goal}',
  'be_chatDomain.goalRevivalDisplay': 'Qor goes on towards the goal (round {round} of {ceiling})',
};
