// Two projects of 1,000 conversations each in Chromium: from choosing the other one to its rows on the screen.
const BUDGET_MS = 8;

export const rows = [{ name: 'sidebar: another project of 1,000 conversations, of 8 ms', limit: 1, run }];

async function run() {
  const [{ chromium }, { buildTestPage }, { switchProjects }, { findBrowser }] = await Promise.all([
    import('playwright-core'),
    import('../../test/pages/built-page.ts'),
    import('../../test/pages/switch-projects.ts'),
    import('../../src/desktop/find-browser.ts'),
  ]);
  const openPage = await buildTestPage('sidebar');
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
  try {
    return {
      baseline: BUDGET_MS,
      measured: await switchProjects(await openPage(browser, { width: 1200, height: 800 })),
    };
  } finally {
    await browser.close();
  }
}
