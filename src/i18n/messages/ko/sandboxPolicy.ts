/**
 * Explains what the sandbox withheld, moved or could not check after a command. Phrases without a
 * full stop, such as holdsHome, read as the {reason} inside a longer sentence, and noWriteRoots
 * fits {roots}. The line breaks in quarantined keep {moves} apart from the restore command.
 */
export default {
  'sandboxPolicy.scanNarrowed': '명령이 {removed}에 쓸 수 없습니다. 이유: {reason}. 쓸 수 있는 폴더: {roots}.',
  'sandboxPolicy.noWriteRoots': '없음',
  'sandboxPolicy.holdsHome': '사용자의 홈 폴더가 들어 있음',
  'sandboxPolicy.holdsSecrets': '비밀 정보가 있는 곳임',
  'sandboxPolicy.tooLarge':
    '샌드박스가 한 번에 보호할 수 있는 위치가 너무 많습니다. 더 작은 폴더를 열거나 샌드박스 밖에서 명령을 실행하세요.',
  'sandboxPolicy.terminalChanged':
    '이 터미널을 연 뒤 샌드박스가 보호하는 파일이 바뀌었습니다. 터미널을 닫았으니 명령을 다시 실행하면 새 터미널이 열립니다.',
  'sandboxPolicy.scanEntryBudget': '저장소를 찾기에는 파일이 너무 많음',
  'sandboxPolicy.obeyedByGit': 'git이 그 안의 내용을 실행하거나 따름',
  'sandboxPolicy.quarantined':
    '명령이 샌드박스 밖에서 git이 따르게 될 파일을 만들거나 바꾸었습니다. 다음과 같이 옮겼습니다.\n{moves}\n직접 만든 파일이라면 이 명령으로 되돌릴 수 있습니다: sh {script}',
  'sandboxPolicy.quarantineFailed':
    '샌드박스의 명령이 만든 {path}을(를) git이 따르게 되지만 옮기지 못했습니다. 이유: {reason}. 그곳에서 git을 쓰기 전에 지우세요.',
  'sandboxPolicy.notChecked':
    '명령이 저장소를 만들었는지 다음 폴더에서 확인하지 못했습니다: {folders}. 그곳에서 git을 쓰기 전에 살펴보세요.',
};
