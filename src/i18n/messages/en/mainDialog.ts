export default {
  'mainDialog.pluginPickFolderTitle': 'Choose folders for {plugin}',
  'mainDialog.installLocalPluginTitle': 'Install a plugin from a folder',
  'mainDialog.installLocalPluginMessage': "Choose the folder that holds the plugin's manifest.",
  'mainDialog.exportConversationTitle': 'Export conversation',
  'mainDialog.unauthorizedFrame': 'This request came from a page that may not make it.',
};
