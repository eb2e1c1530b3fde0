/**
 * Answers a tool search in Korean: tools found, already loaded, no match, or query missing or too
 * short. Limits for the turn and the conversation have separate texts, and catalogEmpty can stand
 * in for {catalog} when nothing is listed.
 */
export default {
  'be_toolSearch.alreadyLoaded': '도구 {name}은(는) 이미 사용할 수 있습니다. 바로 호출하십시오.',
  'be_toolSearch.alreadyLoadedMultiple': '이미 사용할 수 있는 도구입니다: {names}',
  'be_toolSearch.catalogEmpty': '비어 있음',
  'be_toolSearch.noMatchFound': '"{query}"에 맞는 도구가 없습니다. 목록: {catalog}',
  'be_toolSearch.queryRequired': '도구가 할 일을 "query"에 적으십시오.',
  'be_toolSearch.queryTokenTooShort': '{minLen}자 이상인 단어를 하나 이상 사용하십시오.',
  'be_toolSearch.sessionLimitExceeded': '"{query}" 검색을 하지 않았습니다. 이 대화의 검색 한도 {max}회에 도달했습니다.',
  'be_toolSearch.toolsPromoted': '{count}개를 찾았습니다: {names}',
  'be_toolSearch.turnLimitExceeded': '"{query}" 검색을 하지 않았습니다. 이번 턴의 검색 한도 {max}회에 도달했습니다.',
};
