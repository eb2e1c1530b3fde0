/*
 * Builds the real page with Vite into a temporary directory and runs it in a headless desktop
 * shell, while handlers registered here answer its IPC calls. `openPage` prepares the bridge and
 * the handlers before it opens the window, and hands back probes that look into the live page. One
 * test follows the look and language from the start through a settings update; the other refuses
 * the model catalogue and expects a message in place of the window.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { after, before, type TestContext, test } from 'node:test';
import { build } from 'vite';
import { inPage, testShell } from '../../../test/desktop/test-shell.ts';
import { CHANNELS } from '../../contract/app-contract.ts';
import { APP_PAGE_PATHS } from '../../contract/app-pages.ts';
import { bridgeSetupScript } from '../../contract/bridge-setup.ts';
import { pageScript } from '../../desktop/page-scripts.ts';
import { createIpc, emit } from '../../main/ipc/handle.ts';
import { type AppSettings, DEFAULT_SETTINGS } from '../../shared/app-settings.ts';
import { type Appearance, DEFAULT_APPEARANCE } from '../../shared/appearance.ts';
import { SETTINGS } from '../../shared/ipc-channels.ts';
import type { ModelCatalog } from '../../shared/models/catalog.ts';

/**
 * Filled once by `before` and read by both tests as the shell's `documentsPath`.
 */
let pages: string;
before(async () => {
  pages = await mkdtemp(path.join(tmpdir(), 'qor-pages-'));
  const configFile = path.join(import.meta.dirname, '../../../vite.config.ts');
  const input = path.join(import.meta.dirname, 'index.html');
  // The project's own config is used, with just the output directory and the entry page replaced,
  // so the tests see the page as that config builds it.
  await build({ configFile, logLevel: 'error', build: { outDir: pages, rolldownOptions: { input } } });
});
after(() => rm(pages, { recursive: true, force: true }));

/**
 * The mode is fixed to dark because the tests choose dark schemes. The given fields are spread
 * last and win over both defaults.
 */
const settingsWith = (appearance: Partial<Appearance>): AppSettings => ({
  ...DEFAULT_SETTINGS,
  appearance: { ...DEFAULT_APPEARANCE, mode: 'dark', ...appearance },
});

async function openPage(
  t: TestContext,
  catalog: () => { ok: true; catalog: ModelCatalog } | { ok: false; error: string },
) {
  const { shell, home } = await testShell(t, {}, { documentsPath: pages });
  const bridge = path.join(home, 'bridge.js');
  const setup = bridgeSetupScript({ platform: 'linux', environment: { NODE_ENV: 'production' } });
  // The setup script stands before the bridge code in the file, so it has run by the time the
  // bridge starts.
  await writeFile(bridge, setup + (await pageScript(path.join(import.meta.dirname, '../../bridge/main.ts'))));
  const ipc = createIpc({
    messages: shell.messages,
    // Windows are looked up at each call, because none is open yet when the IPC is created.
    getMainWindow: () => shell.windows()[0],
    getAppWindows: () => shell.windows(),
    auditLogger: { log: () => {} },
  });
  const settings = settingsWith({ darkScheme: 'nord', language: 'ko' });
  const themes: string[] = [];
  ipc.handleSync(CHANNELS.settings.initialAppearance, {}, () => ({
    ok: true,
    appearance: settings.appearance,
    glass: 'unsupported',
  }));
  ipc.handle(CHANNELS.settings.get, {}, () => settings);
  ipc.handle(CHANNELS.llm.getModelCatalog, {}, catalog);
  ipc.handle(CHANNELS.host.pluginThemeNotify, {}, (_sender, { bundleId }) => {
    themes.push(bundleId);
    return { ok: true };
  });
  // The handlers above must be in place by now, since the page asks for its settings and catalogue
  // as soon as it loads.
  await shell.start({ headless: true });
  const window = await shell.openWindow({ page: APP_PAGE_PATHS.main, bridge });
  // Looks again on each animation frame until the selector matches, then gives the text, or the
  // title for an element without text, such as an icon button. It does not settle while nothing
  // matches. The selector is put between single quotes, so it must not contain any.
  const shown = (selector: string) =>
    inPage(
      window,
      `new Promise((ok) => { const look = () => { const found = document.querySelector('${selector}');
        found ? ok(found.textContent || found.title) : requestAnimationFrame(look); }; look(); })`,
    );
  return { window, shown, themes };
}

test('the page draws the window in the saved look and language, and follows the settings', async (t) => {
  const { window, shown, themes } = await openPage(t, () => ({ ok: true, catalog: {} as ModelCatalog }));
  assert.equal(await shown('[data-testid=titlebar-close]'), '닫기');
  assert.equal(await inPage(window, 'document.documentElement.dataset.scheme'), 'nord');
  // The computed colour shows that the scheme has reached the styles; the attribute above would
  // not prove that.
  assert.equal(
    await inPage(window, `getComputedStyle(document.querySelector('[data-testid=pane-frame]')).backgroundColor`),
    'rgb(46, 52, 64)',
  );
  // An appended inline script runs at once, so `typeof ran` would give 'number' if the page let it
  // run.
  const inline = `document.head.append(Object.assign(document.createElement('script'), { textContent: 'ran = 1' })); typeof ran`;
  assert.equal(await inPage(window, inline), 'undefined');

  // The update names no language, so the default one returns with it. The selector below therefore
  // waits for the new scheme and the English title together.
  emit(window, SETTINGS.updated, settingsWith({ darkScheme: 'gruvbox-dark' }));
  await shown('[data-scheme=gruvbox-dark] [title=Close]');
  assert.deepEqual(themes, ['nord', 'gruvbox-dark']);
});

test('without a model catalogue the page says so, in the saved language', async (t) => {
  const { window, shown } = await openPage(t, () => ({ ok: false, error: 'catalog-unavailable' }));
  assert.match(await shown('[lang=ko] [data-testid=model-catalog-unavailable]'), /모델 카탈로그/);
  // The message has been seen by now, so a missing close button means that the window was not
  // drawn, not that the page is still loading.
  assert.equal(await inPage(window, `document.querySelector('[data-testid=titlebar-close]')`), null);
});
