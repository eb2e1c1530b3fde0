/**
 * Words the card of an HTML page that opens in its own window, along with its script state.
 * jsWindowSetting and noJs are lower-case fragments to be set among other details, while
 * sanitizedPrefix ends in a colon and needs the list of removed things after it.
 */
export default {
  'htmlPreview.apiNotReady': 'The preview window is not available.',
  'htmlPreview.defaultTitle': 'HTML preview',
  'htmlPreview.previewTitle': 'HTML page',
  'htmlPreview.separateWindow': 'Separate window',
  'htmlPreview.jsWindowSetting': 'scripts are switched on in the window',
  'htmlPreview.noJs': 'no scripts',
  'htmlPreview.windowOpened': 'The page is open in its window.',
  'htmlPreview.scriptSettingHint': 'The page uses scripts. You decide in its window whether they run.',
  'htmlPreview.htmlResultHint': 'Opens in a window of its own, without network access.',
  'htmlPreview.openButton': 'Open page',
  'htmlPreview.reopenButton': 'Open again',
  'htmlPreview.sanitizedPrefix': 'Removed for safety:',
};
