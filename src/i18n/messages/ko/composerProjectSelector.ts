/**
 * Labels the project picker in Korean, including a confirmation asked before a folder is opened to
 * the agent.
 */
export default {
  'composerProjectSelector.triggerAriaLabel': '이 채팅의 프로젝트 선택',
  'composerProjectSelector.selectProjectPlaceholder': '프로젝트 선택',
  'composerProjectSelector.projectsHeading': '프로젝트',
  'composerProjectSelector.addProject': '폴더 열기…',
  'composerProjectSelector.rootWarningTitle': '에이전트에게 이 폴더를 열까요?',
  'composerProjectSelector.rootWarningConfirm': '열기',
  'composerProjectSelector.cancelButton': '취소',
};
