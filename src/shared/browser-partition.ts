/** All pages of the user's browser share one storage: a site knows him in every tab, also in those of an agent. */
export const BROWSER_PARTITION = 'persist:browser';
