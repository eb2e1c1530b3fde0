/**
 * Names where a piece of text came from, so that the user's own typing can be told from text by a
 * model, file, plugin, MCP server or connected app. "Unknown source" serves when the origin is not
 * known.
 */
export default {
  'trustOriginLabel.userKeyboard': 'Your own input',
  'trustOriginLabel.llmToolArg': 'Written by the model',
  'trustOriginLabel.fileContent': 'Content of a file',
  'trustOriginLabel.surfaceUser': 'User of a connected app',
  'trustOriginLabel.tailnetSurface': 'Controller on your private network',
  'trustOriginLabel.platformBridge': 'Connected messenger',
  'trustOriginLabel.pluginEmitted': 'Suggested by a plugin',
  'trustOriginLabel.appEmitted': 'Message from an MCP app',
  'trustOriginLabel.mcpPromptEmitted': 'Prompt of an MCP server',
  'trustOriginLabel.pluginPromptEmitted': 'Prompt of a plugin',
  'trustOriginLabel.unknown': 'Unknown source',
};
