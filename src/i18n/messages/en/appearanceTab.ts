/**
 * Labels an interface zoom control and reports a font change that was not saved.
 */
export default {
  'appearanceTab.zoom': 'Zoom',
  'appearanceTab.zoomReset': 'Reset',
  'appearanceTab.fontSaveFailed': 'The change could not be saved.',
};
