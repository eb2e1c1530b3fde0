/*
 * Runs the built capture page in a real browser, with a bridge of the test's own in place of the
 * main process. The bridge hands the page its request and writes the page's answers into a global
 * object, which the tests wait for and read back. The page is built and the browser started once;
 * each test opens and closes its own page.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { type Browser, chromium } from 'playwright-core';
import { buildShippedPage } from '../../../test/pages/shipped-page.ts';
import { findBrowser } from '../../desktop/find-browser.ts';
import type { AudioCaptureRequest } from '../../shared/audio-capture-channels.ts';

let browser: Browser;
let openPage: Awaited<ReturnType<typeof buildShippedPage>>;

before(async () => {
  openPage = await buildShippedPage('audio-capture');
  // The browser supplies an invented microphone and answers the permission prompt by itself, so no
  // hardware or user is needed.
  const args = ['--no-sandbox', '--use-fake-device-for-media-stream', '--use-fake-ui-for-media-stream'];
  browser = await chromium.launch({ executablePath: findBrowser(), args });
});
// The browser is still undefined if the build or the launch failed.
after(() => browser?.close());

const sound = { sampleRate: 16_000, frameMs: 20, microphone: true, systemAudio: false, microphoneDeviceId: null };

/** Opens the page for a request, over a bridge that writes down what it is told. */
const capture = (request: AudioCaptureRequest | null) =>
  openPage(
    browser,
    `
      const told = (globalThis.told = { calls: [] });
      const refuse = () => Promise.reject(new Error('no sound server'));
      globalThis.__qorCapture = {
        getRequest: async () => (${JSON.stringify(request)}),
        enableLoopback: async () => { told.calls.push('enable'); return refuse(); },
        disableLoopback: async () => { told.calls.push('disable'); return refuse(); },
        ready: async (report) => { told.ready = report; },
        frame: () => {},
        ended: (end) => told.calls.push(end),
        onListDevices: (list) => { told.list = list; },
      };`,
  );

interface Told {
  calls: unknown[];
  ready?: { opened: object; error?: string };
  list: () => Promise<{ deviceId: string; label: string }[]>;
}
/**
 * Playwright sends this function to the page as source text, so it may use only what exists there.
 */
const told = () => (globalThis as unknown as { told: Told }).told;

test('both reasons are told when nothing can be opened, and the loopback is off again', async () => {
  const page = await capture({ ...sound, systemAudio: true, microphoneDeviceId: 'unplugged' });
  await page.waitForFunction(() => (globalThis as unknown as { told: Told }).told.ready);
  const { calls, ready } = await page.evaluate(told);
  assert.deepEqual(ready?.opened, { microphone: false, systemAudio: false });
  // The system audio is tried first and its reason comes first. The microphone's error has no
  // message, so its name is shown instead.
  assert.match(ready?.error ?? '', /^system audio: no sound server; microphone: OverconstrainedError$/);
  // Disabling is asked for even though enabling was refused, and its own refusal does not hide the
  // first reason.
  assert.deepEqual(calls, ['enable', 'disable']);
  await page.close();
});

test('a page without a request lists microphones and opens none', async () => {
  const page = await capture(null);
  await page.waitForFunction(() => (globalThis as unknown as { told: Told }).told.list);
  // The listing function lives in the page and cannot be handed to the test, so it is called there
  // and only its result returns.
  const devices = await page.evaluate(() => (globalThis as unknown as { told: Told }).told.list());
  assert.ok(devices.length > 0);
  assert.equal((await page.evaluate(told)).ready, undefined);
  await page.close();
});
