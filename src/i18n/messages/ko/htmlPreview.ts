/**
 * Labels the HTML preview and the separate window that shows the page. sanitizedPrefix ends in a
 * colon because it introduces what was removed, so it is not a full sentence.
 */
export default {
  'htmlPreview.apiNotReady': '미리보기 창을 사용할 수 없습니다.',
  'htmlPreview.defaultTitle': 'HTML 미리보기',
  'htmlPreview.previewTitle': 'HTML 페이지',
  'htmlPreview.separateWindow': '별도 창',
  'htmlPreview.jsWindowSetting': '스크립트는 창에서 켭니다',
  'htmlPreview.noJs': '스크립트 없음',
  'htmlPreview.windowOpened': '페이지가 창에 열려 있습니다.',
  'htmlPreview.scriptSettingHint': '페이지가 스크립트를 사용합니다. 실행 여부는 창에서 정합니다.',
  'htmlPreview.htmlResultHint': '네트워크에 접근하지 않는 별도 창에서 열립니다.',
  'htmlPreview.openButton': '페이지 열기',
  'htmlPreview.reopenButton': '다시 열기',
  'htmlPreview.sanitizedPrefix': '안전을 위해 제거됨:',
};
