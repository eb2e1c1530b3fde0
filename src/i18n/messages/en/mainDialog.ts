/**
 * Titles the dialogs for picking folders and saving exports, and warns about project folders that
 * reach too far. The two warnings cover different cases, the home folder itself and a folder that
 * contains the application's own. The conversation export title names .json because that format
 * can be imported again.
 */
export default {
  'mainDialog.rootIsHomeWarning':
    'This is your home folder. The agent could read everything that you keep in it, also what belongs to other programs.',
  'mainDialog.rootHoldsApplicationWarning': "Qor's own folder lies in it. The agent cannot open that part.",
  'mainDialog.pluginPickFolderTitle': 'Choose folders for {plugin}',
  'mainDialog.installLocalPluginTitle': 'Install a plugin from a folder',
  'mainDialog.installLocalPluginMessage': "Choose the folder that holds the plugin's manifest.",
  'mainDialog.exportConversationTitle': 'Export conversation (as .json it can be imported again)',
  'mainDialog.exportUsageTitle': 'Export usage',
  'mainDialog.saveDiagnosticsTitle': 'Save diagnostics bundle',
  'mainDialog.unauthorizedFrame': 'This request came from a page that may not make it.',
};
