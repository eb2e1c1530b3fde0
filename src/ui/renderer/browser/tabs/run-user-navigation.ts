import type { QorApi } from '../../qor-api.ts';

// Every step that the user takes in a tab: an agent that works there stops first, so that the two don't pull at one page.
// A host that does not answer must not keep the user from his page.
export async function runUserNavigation(
  api: Pick<QorApi, 'browserTabs'>,
  tabId: string,
  action: () => void,
): Promise<void> {
  try {
    await api.browserTabs.stop(tabId);
  } catch (error) {
    console.warn('[qor] an agent was not told that the user has taken its tab:', error);
  }
  action();
}
