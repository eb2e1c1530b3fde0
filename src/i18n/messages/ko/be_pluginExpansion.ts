/**
 * Reports in Korean the result of asking for a plugin. Conversation and turn limits have separate
 * texts, and noneAvailable is a bare word that can fill {available} when the list is empty.
 */
export default {
  'be_pluginExpansion.activated': '플러그인 {pluginId}이(가) 활성화되었습니다.',
  'be_pluginExpansion.missingPluginId': '"pluginId"에 플러그인을 지정하십시오. 사용 가능: {available}',
  'be_pluginExpansion.noneAvailable': '없음',
  'be_pluginExpansion.sessionLimitExceeded':
    '플러그인 {pluginId}을(를) 활성화하지 않았습니다. 이 대화의 요청 한도 {max}회에 도달했습니다.',
  'be_pluginExpansion.turnLimitExceeded':
    '플러그인 {pluginId}을(를) 활성화하지 않았습니다. 이번 턴의 요청 한도 {max}회에 도달했습니다.',
  'be_pluginExpansion.unknownPluginId': '플러그인 {pluginId}이(가) 없습니다. 사용 가능: {available}',
};
