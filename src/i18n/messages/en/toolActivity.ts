/**
 * Headings for a conversation's activity, split into tool, plugin and MCP calls, files and pages.
 * Tools and plugins have their own empty texts; builtin gives the app's name.
 */
export default {
  'toolActivity.toolCallsTitle': 'Tool calls',
  'toolActivity.pluginCallsTitle': 'Plugin calls',
  'toolActivity.mcpCallsTitle': 'MCP calls',
  'toolActivity.readFilesTitle': 'Files read',
  'toolActivity.changedFilesTitle': 'Files changed',
  'toolActivity.fetchedPagesTitle': 'Pages',
  'toolActivity.noPluginCalls': 'No plugin was called in this conversation.',
  'toolActivity.noToolCalls': 'No tool was called in this conversation.',
  'toolActivity.openAll': 'Show all activity',
  'toolActivity.builtin': 'Qor',
};
