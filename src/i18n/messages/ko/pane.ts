/**
 * Words the controls and states of split panes. maximize and restore form a pair: restore brings
 * back the view of the other panes.
 */
export default {
  'pane.resize': '분할 창 크기 조절',
  'pane.splitRight': '오른쪽으로 분할',
  'pane.splitDown': '아래로 분할',
  'pane.maximize': '분할 창 최대화',
  'pane.restore': '모든 분할 창 보기',
  'pane.close': '분할 창 닫기',
  'pane.backToChat': '채팅으로 돌아가기',
  'pane.move': '드래그하여 분할 창 옮기기',
  'pane.hiddenPanes': '다른 분할 창 ({count})',
  'pane.hiddenNeedsYou': '가려진 분할 창이 응답을 기다리고 있습니다',
  'pane.viewUnavailable': '이 버전의 Qor에서는 이 보기를 사용할 수 없습니다.',
  'pane.agentWorking': '작업 중',
};
