// The real shell without a display, with documents and a bridge that a test writes down.
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { createDesktopShell, type ShellOptions } from '../../src/desktop/shell.ts';
import type { AppWindow } from '../../src/desktop/types.ts';

const PAGES = { '/index.html': '<!doctype html><title>page</title><body>' };
// Hands the page the link itself, which no bridge of ours does: the tests speak through it.
const BRIDGE = `exposeInPage('link', { invoke: hostLink.invoke, send: hostLink.send, on: hostLink.on });`;

export async function testShell(
  t: TestContext,
  files: Record<string, string> = {},
  options: Partial<ShellOptions> = {},
) {
  const home = await mkdtemp(path.join(tmpdir(), 'qor-desktop-'));
  const documentsPath = path.join(home, 'documents');
  await mkdir(documentsPath);
  for (const [name, text] of Object.entries({ ...PAGES, '/bridge.js': BRIDGE, ...files }))
    await writeFile(path.join(documentsPath, name), text);
  const shell = createDesktopShell({ userDataPath: home, documentsPath, name: 'Qor', version: '1.0.0', ...options });
  t.after(async () => {
    await shell.stop();
    await rm(home, { recursive: true, force: true, maxRetries: 5 });
  });
  return { shell, home, page: { page: '/index.html', bridge: path.join(documentsPath, 'bridge.js') } };
}

/** Runs an expression in the page's own world, as a script of the page would. */
export async function inPage(window: AppWindow, expression: string): Promise<any> {
  const session = await window.contents.debug();
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression,
    awaitPromise: true,
    returnByValue: true,
  });
  await session.detach();
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}

/** Waits for the next menu or dialog that the shell draws over the page. */
export const overlayShown = (window: AppWindow): Promise<unknown> =>
  inPage(
    window,
    `new Promise((shown) => {
      const look = () => {
        const overlay = document.querySelector(':popover-open:not([data-seen])');
        if (!overlay) return requestAnimationFrame(look);
        overlay.dataset.seen = '';
        shown(0);
      };
      look();
    })`,
  );
