/**
 * Korean texts for running a plugin or extension prompt; the two differ in description and failure
 * text and share the rest.
 */
export default {
  'agentPluginPrompt.argsTitle': '{name} 실행',
  'agentPluginPrompt.argsDescription': '{package} 템플릿에 넣을 텍스트를 입력하세요.',
  'agentPluginPrompt.extensionArgsDescription': '{package} 확장 프로그램 템플릿에 넣을 텍스트를 입력하세요.',
  'agentPluginPrompt.argsLabel': '템플릿 텍스트',
  'agentPluginPrompt.send': '보내기',
  'agentPluginPrompt.failed': '플러그인 프롬프트를 실행하지 못했습니다.',
  'agentPluginPrompt.extensionFailed': '확장 프로그램 프롬프트를 실행하지 못했습니다.',
};
