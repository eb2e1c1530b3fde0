/**
 * Names the commands that move, maximize or reopen panels; the command. prefix sets them apart
 * from the moveToMain label.
 */
export default {
  'mainPanels.command.moveLeft': '창을 왼쪽으로 이동',
  'mainPanels.command.moveRight': '창을 오른쪽으로 이동',
  'mainPanels.command.moveUp': '창을 위로 이동',
  'mainPanels.command.moveDown': '창을 아래로 이동',
  'mainPanels.command.toggleMaximize': '창 최대화 또는 모두 표시',
  'mainPanels.command.reopenClosed': '마지막으로 닫은 항목 다시 열기',
  'mainPanels.command.jumpToUnread': '새 내용으로 이동',
  'mainPanels.moveToMain': '메인 영역으로 이동',
};
