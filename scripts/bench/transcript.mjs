// A long conversation in Chromium: opening it, adding to its last answer, and the frames of a long answer that streams.

export const rows = [
  row('transcript: open 5,000 entries, of 100 ms', 100, 'openConversation', 1),
  row('transcript: one streamed update, of 1.5 ms', 1.5, 'streamedUpdate', 1),
  row('transcript: longest frame of a long answer, of 16 ms', 16, 'longestFrame', 1),
];

let built;

/** The baseline is the time that the work may take. */
function row(name, baseline, measured, limit) {
  const run = async () => {
    const [{ chromium }, { buildTestPage }, { findBrowser }] = await Promise.all([
      import('playwright-core'),
      import('../../test/pages/built-page.ts'),
      import('../../src/desktop/find-browser.ts'),
    ]);
    built ??= buildTestPage('transcript');
    const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] });
    try {
      const page = await (await built)(browser, { width: 1240, height: 900 });
      return { baseline, measured: await measure(page, measured) };
    } finally {
      await browser.close();
    }
  };
  return { name, run, limit };
}

async function measure(page, name) {
  const errors = [];
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
  await page.waitForFunction(() => 'measures' in globalThis);
  const took = await page.evaluate((measured) => globalThis.measures[measured](), name);
  if (errors.length > 0) throw new Error(`The page that was measured is broken: ${errors[0]}`);
  return took;
}
