// A long conversation in Chromium: opening it, adding to its last answer, and the frames of a long answer that streams.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { extname, join } from 'node:path';

const root = join(import.meta.dirname, '../..');
const types = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.woff2': 'font/woff2' };

export const rows = [
  row('transcript: open 5,000 entries', 'openPlainText', 'openConversation'),
  row('transcript: one streamed update', 'plainTextUpdate', 'streamedUpdate'),
  row('transcript: longest frame of a long answer', 'emptyFrame', 'longestFrame'),
];

function row(name, baseline, measured) {
  const run = () =>
    inPage(async (measure) => ({ baseline: await measure(baseline), measured: await measure(measured) }));
  return { name, run };
}

async function inPage(work) {
  const { chromium } = await import('playwright-core');
  const folder = await buildPage();
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] });
  try {
    const page = await browser.newPage({ viewport: { width: 1240, height: 900 } });
    await page.route('http://bench.test/**', (route) => {
      const path = new URL(route.request().url()).pathname;
      return route.fulfill({ body: readFileSync(join(folder, 'out', path)), contentType: types[extname(path)] });
    });
    const errors = [];
    page.on('pageerror', (error) => errors.push(String(error)));
    page.on('console', (message) => message.type() === 'error' && errors.push(message.text()));
    await page.goto('http://bench.test/index.html');
    await page.waitForFunction(() => 'measures' in globalThis);
    return await work(async (name) => {
      const took = await page.evaluate((measure) => globalThis.measures[measure](), name);
      if (errors.length > 0) throw new Error(`The page that was measured is broken: ${errors[0]}`);
      return took;
    });
  } finally {
    await browser.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function buildPage() {
  const [{ build }, { default: react }, { default: tailwind }] = await Promise.all([
    import('vite'),
    import('@vitejs/plugin-react'),
    import('@tailwindcss/vite'),
  ]);
  const cache = join(root, 'node_modules/.cache');
  mkdirSync(cache, { recursive: true });
  const folder = mkdtempSync(join(cache, 'bench-transcript-'));
  const script = join(root, 'src/ui/renderer/chat/transcript/bench/page.tsx');
  const body = `<body><div id="root"></div><script type="module" src="${script}"></script></body>`;
  writeFileSync(
    join(folder, 'index.html'),
    `<!doctype html><html lang="en"><head><meta charset="utf-8" /></head>${body}</html>`,
  );
  const output = { outDir: join(folder, 'out'), target: 'chrome140', chunkSizeWarningLimit: 5000 };
  await build({ root: folder, configFile: false, logLevel: 'error', plugins: [react(), tailwind()], build: output });
  return folder;
}
