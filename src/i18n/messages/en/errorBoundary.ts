/**
 * Offers a short and a full fallback for a view that failed, with retry and reload.
 */
export default {
  'errorBoundary.compactFallback': 'This part could not be shown.',
  'errorBoundary.fullFallback': 'This view stopped working. Your conversations and files are not affected.',
  'errorBoundary.retryButton': 'Try again',
  'errorBoundary.reloadButton': 'Reload window',
};
