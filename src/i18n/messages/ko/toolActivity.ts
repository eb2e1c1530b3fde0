/**
 * Titles the groups of a conversation's tool activity. builtin holds the app's own name, so it
 * stays the same in Korean.
 */
export default {
  'toolActivity.toolCallsTitle': '도구 호출',
  'toolActivity.pluginCallsTitle': '플러그인 호출',
  'toolActivity.mcpCallsTitle': 'MCP 호출',
  'toolActivity.readFilesTitle': '읽은 파일',
  'toolActivity.changedFilesTitle': '변경한 파일',
  'toolActivity.fetchedPagesTitle': '페이지',
  'toolActivity.noPluginCalls': '이 대화에서 호출한 플러그인이 없습니다.',
  'toolActivity.noToolCalls': '이 대화에서 호출한 도구가 없습니다.',
  'toolActivity.openAll': '모든 활동 보기',
  'toolActivity.builtin': 'Qor',
};
