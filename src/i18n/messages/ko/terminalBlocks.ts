/**
 * Describes a terminal command: code 1 after 2 seconds gives "종료 코드 1" and "2초" for
 * attachmentHeader.
 */
export default {
  'terminalBlocks.attachmentHeader': '{tab}에서 ({status}, {duration}, 위치 {cwd})',
  'terminalBlocks.running': '실행 중',
  'terminalBlocks.done': '완료',
  'terminalBlocks.exited': '종료 코드 {code}',
  'terminalBlocks.durationSeconds': '{seconds}초',
  'terminalBlocks.cwdUnknown': '알 수 없는 폴더',
};
