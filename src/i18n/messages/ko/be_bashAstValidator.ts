/**
 * Korean reasons for refusing a shell command, several with an alternative, such as saving piped
 * content to a file and reading it before a shell runs it.
 */
export default {
  'be_bashAstValidator.ifsInjection': 'IFS를 쓰는 명령은 실행하지 않습니다. 단어를 그대로 쓰세요',
  'be_bashAstValidator.braceExpansion': '여러 단어를 나타내는 중괄호는 실행하지 않습니다. 단어를 하나씩 쓰세요',
  'be_bashAstValidator.sudoEscalation': '다른 사용자의 권한으로 명령을 실행하지 않습니다',
  'be_bashAstValidator.evalUntrusted': 'eval은 실행하지 않습니다. 명령을 직접 쓰세요',
  'be_bashAstValidator.rmRfRoot':
    '디스크 전체, 홈 폴더 또는 패턴을 한 번에 삭제하지 않습니다. 삭제할 대상의 이름을 쓰세요',
  'be_bashAstValidator.curlPipeSh': '셸이 파이프에서 읽는 내용은 확인할 수 없습니다. 파일로 저장해 먼저 읽어 보세요',
};
