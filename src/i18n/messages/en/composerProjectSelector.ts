/**
 * Labels the project menu of a chat and the question asked before a folder is opened for the
 * agent. That question has its own confirm and cancel texts.
 */
export default {
  'composerProjectSelector.triggerAriaLabel': 'Choose the project of this chat',
  'composerProjectSelector.selectProjectPlaceholder': 'Choose a project',
  'composerProjectSelector.projectsHeading': 'Projects',
  'composerProjectSelector.addProject': 'Open a folder…',
  'composerProjectSelector.rootWarningTitle': 'Open this folder for the agent?',
  'composerProjectSelector.rootWarningConfirm': 'Open it',
  'composerProjectSelector.cancelButton': 'Cancel',
};
