/**
 * Holds the Korean label for opening a new folder view.
 */
export default {
  'folderView.newFolderView': '새 폴더 보기',
};
