// One page of this folder, built and served from memory to a browser: over https, or the page would have no clipboard.
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import path from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';

/**
 * Builds once and returns a function that can open the page many times, each time from the same
 * files in memory.
 */
export async function buildTestPage(name: string) {
  const built = (await build({
    configFile: false,
    logLevel: 'error',
    plugins: [react(), tailwind()],
    build: {
      write: false,
      target: 'chrome140',
      chunkSizeWarningLimit: 5000,
      rolldownOptions: { input: path.join(import.meta.dirname, `${name}.tsx`) },
    },
  })) as Rolldown.RolldownOutput;
  // A chunk holds its text in `code`, an asset in `source`; both are found by the file name that
  // the document asks for.
  const files = new Map(built.output.map((file) => [file.fileName, file.type === 'chunk' ? file.code : file.source]));
  const styles = [...files.keys()].filter((file) => file.endsWith('.css'));
  // The build chooses the file names, so the entry is looked up and not written down.
  const script = built.output.find((file) => file.type === 'chunk' && file.isEntry)!.fileName;
  const document = `<!doctype html><body><div id="root"></div>
    ${styles.map((file) => `<link rel="stylesheet" href="/${file}">`).join('')}
    <script type="module" src="/${script}"></script>`;

  return async (browser: Browser, viewport: { width: number; height: number }): Promise<Page> => {
    const page = await browser.newPage({ viewport });
    // The route answers before the network is used, so `page.test` need not exist. It has to be
    // set before `goto`.
    await page.route('https://page.test/**', (route) => {
      const file = new URL(route.request().url()).pathname.slice(1);
      const type = file.endsWith('.js') ? 'text/javascript' : file.endsWith('.css') ? 'text/css' : 'text/html';
      // The empty path gets the document, and an unknown name gets an empty body.
      return route.fulfill({ contentType: type, body: file ? Buffer.from(files.get(file) ?? '') : document });
    });
    await page.goto('https://page.test/');
    return page;
  };
}
