/**
 * Names where a piece of text came from. The labels keep a plugin's own suggestion apart from its
 * prompt, and a server's prompt apart from an app's message, since these are separate origins.
 */
export default {
  'trustOriginLabel.userKeyboard': '직접 입력',
  'trustOriginLabel.llmToolArg': '모델이 작성',
  'trustOriginLabel.fileContent': '파일 내용',
  'trustOriginLabel.surfaceUser': '연결된 앱의 사용자',
  'trustOriginLabel.tailnetSurface': '사설 네트워크의 컨트롤러',
  'trustOriginLabel.platformBridge': '연결된 메신저',
  'trustOriginLabel.pluginEmitted': '플러그인의 제안',
  'trustOriginLabel.appEmitted': 'MCP 앱의 메시지',
  'trustOriginLabel.mcpPromptEmitted': 'MCP 서버의 프롬프트',
  'trustOriginLabel.pluginPromptEmitted': '플러그인의 프롬프트',
  'trustOriginLabel.unknown': '알 수 없는 출처',
};
