/**
 * Labels the capture choices for a web page, with a drag hint and a failure message.
 */
export default {
  'browserCapture.capture': 'Capture',
  'browserCapture.viewport': 'Visible area',
  'browserCapture.fullPage': 'Full page',
  'browserCapture.area': 'Select area',
  'browserCapture.areaHint': 'Drag to capture an area · Esc to cancel',
  'browserCapture.failed': 'Could not attach the capture. Check that a conversation can accept images.',
};
