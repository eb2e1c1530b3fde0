/**
 * Stands in for a web page that the same window already shows elsewhere.
 */
export default {
  'webSurface.mountedElsewhere': 'This page is shown elsewhere in this window.',
};
