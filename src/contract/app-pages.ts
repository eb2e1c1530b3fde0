// The pages that hold a bridge. Each is a document of the application itself: the address is all that tells a page of
// ours from another document that the same window shows, installed content for example.
export const APP_PAGE_PATHS = {
  main: '/renderer/index.html',
  floatingDock: '/floating-dock/index.html',
  audioCapture: '/audio-capture/index.html',
} as const;

const APP_SCHEME = 'isolated-app:';

const showsPage = (address: string, path: string): boolean => {
  const url = URL.parse(address);
  return url?.protocol === APP_SCHEME && url.pathname === path;
};

export const isAppPageUrl = (address: string): boolean => showsPage(address, APP_PAGE_PATHS.main);
export const isFloatingDockUrl = (address: string): boolean => showsPage(address, APP_PAGE_PATHS.floatingDock);
