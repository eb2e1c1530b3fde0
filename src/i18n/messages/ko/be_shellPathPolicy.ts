/**
 * Suggests in Korean what to use in place of a refused shell command. The alternatives are noun
 * phrases made to fit {alt}: altList in guidanceWithAlt gives "폴더 목록을 보는 list_files을(를) 사용하십시오."
 */
export default {
  'be_shellPathPolicy.altFind': '이름으로 파일을 찾는 glob_files',
  'be_shellPathPolicy.altList': '폴더 목록을 보는 list_files',
  'be_shellPathPolicy.altNarrow': '프로젝트 폴더에 대한 같은 명령',
  'be_shellPathPolicy.altSearch': '파일 내용을 검색하는 grep_files',
  'be_shellPathPolicy.guidanceConditional': '대신 다음은 가능합니다: {alt}.',
  'be_shellPathPolicy.guidanceNoAlt': '필요한 프로젝트 폴더를 직접 지정하십시오.',
  'be_shellPathPolicy.guidanceUnavailable': '여기에는 이 명령을 대신할 것이 없습니다. {alt}을(를) 시도하십시오.',
  'be_shellPathPolicy.guidanceWithAlt': '{alt}을(를) 사용하십시오.',
};
