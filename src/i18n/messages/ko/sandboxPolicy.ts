export default {
  'sandboxPolicy.scanNarrowed': '명령이 {removed}에 쓸 수 없습니다. 이유: {reason}. 쓸 수 있는 폴더: {roots}.',
  'sandboxPolicy.noWriteRoots': '없음',
  'sandboxPolicy.holdsHome': '사용자의 홈 폴더가 들어 있음',
  'sandboxPolicy.holdsSecrets': '비밀 정보가 있는 곳임',
  'sandboxPolicy.tooLarge':
    '샌드박스가 한 번에 보호할 수 있는 위치가 너무 많습니다. 더 작은 폴더를 열거나 샌드박스 밖에서 명령을 실행하세요.',
  'sandboxPolicy.terminalChanged':
    '이 터미널을 연 뒤 샌드박스가 보호하는 파일이 바뀌었습니다. 터미널을 닫았으니 명령을 다시 실행하면 새 터미널이 열립니다.',
};
