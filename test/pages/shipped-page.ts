// A page of the program itself, built and served from memory with its own policy. `prepare` is a script
// that runs in the page before its own and stands for the bridge.
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import path from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build, type Rolldown } from 'vite';

const ui = path.join(import.meta.dirname, '../../src/ui');

export async function buildShippedPage(folder: string) {
  const { output } = (await build({
    configFile: false,
    logLevel: 'error',
    root: path.join(ui, folder),
    base: './',
    plugins: [react(), tailwind()],
    build: {
      write: false,
      target: 'chrome140',
      modulePreload: { polyfill: false },
      chunkSizeWarningLimit: 5000,
      assetsInlineLimit: 0, // as in the program, whose pages load nothing from a data: address
    },
  })) as Rolldown.RolldownOutput;
  const files = new Map(output.map((file) => [file.fileName, file.type === 'chunk' ? file.code : file.source]));
  const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' };

  return async (browser: Browser, prepare: string, viewport = { width: 400, height: 600 }): Promise<Page> => {
    const page = await browser.newPage({ viewport });
    await page.addInitScript({ content: prepare });
    await page.route('https://page.test/**', (route) => {
      const file = new URL(route.request().url()).pathname.slice(1);
      const body = files.get(file);
      if (body === undefined) return route.fulfill({ status: 404 });
      return route.fulfill({ contentType: types[path.extname(file)] ?? '', body: Buffer.from(body) });
    });
    await page.goto('https://page.test/index.html');
    return page;
  };
}
