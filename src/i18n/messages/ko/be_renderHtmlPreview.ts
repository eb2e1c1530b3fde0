/**
 * Labels an HTML preview in Korean with its script and network state. The warnings prefix keeps
 * its trailing space because text follows it.
 */
export default {
  'be_renderHtmlPreview.defaultTitle': 'HTML 미리보기',
  'be_renderHtmlPreview.jsAllowed': '켜짐',
  'be_renderHtmlPreview.jsBlocked': '꺼짐',
  'be_renderHtmlPreview.jsNone': 'JavaScript 없음',
  'be_renderHtmlPreview.networkBlocked': '네트워크 차단됨',
  'be_renderHtmlPreview.warningsPrefix': '경고: ',
};
