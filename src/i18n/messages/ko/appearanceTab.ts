/**
 * Korean texts for zoom, its reset and a failed save.
 */
export default {
  'appearanceTab.zoom': '확대/축소',
  'appearanceTab.zoomReset': '초기화',
  'appearanceTab.fontSaveFailed': '변경 사항을 저장하지 못했습니다.',
};
