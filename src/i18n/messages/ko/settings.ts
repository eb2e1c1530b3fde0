/**
 * Explains that the interface language does not set the agent's reply language.
 */
export default {
  'settings.appearance.language.title': '언어',
  'settings.appearance.language.description': '인터페이스 언어입니다. 에이전트는 사용자가 쓰는 언어로 답변합니다.',
};
