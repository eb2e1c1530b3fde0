/**
 * Names the action that opens a new folder view.
 */
export default {
  'folderView.newFolderView': 'New folder view',
};
