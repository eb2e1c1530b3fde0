/**
 * Labels an HTML preview with its script and network state. The warnings prefix ends in a space,
 * so text can follow it directly.
 */
export default {
  'be_renderHtmlPreview.defaultTitle': 'HTML preview',
  'be_renderHtmlPreview.jsAllowed': 'On',
  'be_renderHtmlPreview.jsBlocked': 'Off',
  'be_renderHtmlPreview.jsNone': 'No JavaScript',
  'be_renderHtmlPreview.networkBlocked': 'Network blocked',
  'be_renderHtmlPreview.warningsPrefix': 'Warnings: ',
};
