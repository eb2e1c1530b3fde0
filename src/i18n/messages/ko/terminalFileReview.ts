/**
 * Words the review of agent-written files that terminal commands used. advisory admits the limit
 * of the result: it rests on the files a command names and the scripts it runs, so other files may
 * have been used.
 */
export default {
  'terminalFileReview.annotation': '에이전트가 작성한 파일 실행: {files}',
  'terminalFileReview.viewChanges': '변경 내용 보기',
  'terminalFileReview.changed': '사용한 에이전트 파일 {count}개',
  'terminalFileReview.refreshFailed': '파일 목록을 새로 고치지 못했습니다.',
  'terminalFileReview.viewCaption': '에이전트가 작성하고 “{command}” 명령이 사용한 파일',
  'terminalFileReview.viewCaptionNone': '에이전트가 작성한 파일을 사용한 명령이 없습니다.',
  'terminalFileReview.advisory':
    '각 명령이 지정한 파일과 실행한 스크립트에서 찾은 결과입니다. 다른 파일도 사용되었을 수 있습니다.',
  'terminalFileReview.diffUnavailable': '파일의 이전 내용을 더 이상 알 수 없습니다.',
  'terminalFileReview.backToTerminal': '터미널로 돌아가기',
  'terminalFileReview.tab': '변경 사항',
};
