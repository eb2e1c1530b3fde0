// The folders that a plugin may work in are chosen by the user, one question at a time for each plugin.
import type { AppWindow } from '../../desktop/types.ts';
import { t } from '../../i18n/translate.ts';
import { CodedError } from '../../shared/coded-error.ts';

export interface PickedFolders {
  canceled: boolean;
  folders: string[];
}

export type PickPluginFolders = (
  pluginId: string,
  options: { parentWindow: () => AppWindow | undefined },
) => Promise<PickedFolders>;

export function createPluginFolderPicker(anyWindow: () => AppWindow | undefined): PickPluginFolders {
  // Ids of the plugins whose question is still open, shared by all calls of the returned function.
  const open = new Set<string>();
  return async (pluginId, { parentWindow }) => {
    if (open.has(pluginId))
      throw new CodedError('folder-picker-open', `A folder picker for ${pluginId} is open already`);
    // Taken before the first await, so two calls in a row cannot both pass the check.
    open.add(pluginId);
    try {
      const title = t('mainDialog.pluginPickFolderTitle', { plugin: pluginId });
      const window = parentWindow() ?? anyWindow();
      if (!window) throw new CodedError('no-window', 'No window is open in which folders could be chosen');
      const folders = await window.dialogs.openFolders({ title, multiple: true });
      // A dismissed dialog shows itself only as an empty list.
      return { canceled: folders.length === 0, folders };
    } finally {
      // Runs after failures too. The refusal above lies outside the try, so a second call does not
      // release the id of the first.
      open.delete(pluginId);
    }
  };
}
