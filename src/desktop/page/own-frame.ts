/**
 * Whether a script runs in the page of a window, and not in a frame of it, which gets no bridge. The page of a panel lies in a
 * frame itself: above it is the empty document that the browser gives such windows.
 */
export const isWindowPage = (): boolean => {
  if (top === self) return location.href !== 'about:blank';
  try {
    return parent === top && top?.location.href === 'about:blank';
  } catch {
    return false; // a frame of another origin
  }
};
