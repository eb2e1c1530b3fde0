/**
 * Describes how a terminal command was confined. The suffixes, hyphen included, are part of the
 * lookup keys.
 */
export default {
  'terminalObservation.sandbox.isolated': '샌드박스에서 실행됨: 허용된 폴더와 호스트에만 접근 가능',
  'terminalObservation.sandbox.unconfined': '샌드박스 없이 사용자 계정의 모든 권한으로 실행됨',
  'terminalObservation.sandbox.disposable': '끝나면 버려지는 컨테이너에서 실행됨',
  'terminalObservation.unavailable': '터미널에서 실행되는 명령을 여기서 따라갈 수 없습니다.',
  'terminalObservation.resync-required': '일부 명령을 놓쳤습니다. 따라가려면 대화를 다시 여세요.',
};
