/*
 * Drives the program by ways other than its page: links on the command line, menu keys, the
 * context menu, and a message shown before any normal window. Where the effect is an event, a test
 * first stores a promise on window, then causes the event, and at last reads the promise. Where
 * the effect is a setting, it polls until the value arrives. Windows are addressed by a number
 * that starts at 0, which is the default.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppSettingsPatch } from '../../src/shared/app-settings.ts';
import { type Application, launchQor, startQor } from './application.ts';

/** Waits until a setting has this value. */
const settingIs = (qor: Application, name: string, value: unknown) =>
  qor.evaluate(`(async () => {
    while ((await qorApi.getSettings()).${name} !== ${JSON.stringify(value)}) await new Promise((look) => setTimeout(look, 20));
  })()`);

test('a link that starts the program waits for its window; a later one goes to the running program, and its own ends', async (t) => {
  const qor = await startQor(t, { arguments: ['qor://install/plugin/my-tool@community'] });
  await settingIs(qor, 'system.settingsTab', 'marketplace');

  // The listener has to be in place before the second launch, or the event could pass unheard. The
  // void keeps this call from waiting for a promise that is settled only later.
  await qor.evaluate(`void (window.asked = new Promise((view) => qorApi.onViewActivate((...asked) => view(asked))))`);
  const later = launchQor(qor.home, { arguments: ['qor://marketplace/add?url=owner/name'] });
  // The second process hands its link over and ends with code 0; its logs are the message if it
  // does not.
  assert.deepEqual(await later.ended, { code: 0, signal: null }, later.logs);
  assert.deepEqual(await qor.evaluate('window.asked'), ['settings', 'marketplace']);
});

test('the keys of the menu work in the window, follow their settings, and one of them shows the menu', async (t) => {
  const qor = await startQor(t);
  await qor.press('Control+=');
  await settingIs(qor, 'appearance.zoomLevel', 1);
  await qor.press('Control+-');
  await settingIs(qor, 'appearance.zoomLevel', 0);

  await qor.evaluate(`qorApi.updateSettings({ shortcuts: { bindings: { 'menu.newWindow': 'Alt+N' } } })`);
  await qor.press('Control+Shift+N'); // means nothing any more
  await qor.press('Alt+N');
  await qor.waitFor(`document.querySelector('#root')?.firstElementChild`, 1);
  // Had the old keys still worked, the two presses would have opened windows 1 and 2. Only window
  // 1 exists.
  await assert.rejects(qor.evaluate('0', 2), /No window 2 is open/);

  await qor.evaluate(
    `void (window.asked = new Promise((view) => qorApi.onViewActivate((...asked) => view(asked))))`,
    1,
  );
  await qor.press('F10', 1);
  await qor.waitFor(`document.querySelector(':popover-open')`, 1);
  for (const key of ['ArrowRight', 'Enter']) await qor.press(key, 1);
  assert.deepEqual(await qor.evaluate('window.asked', 1), ['settings', null]);
});

test('a right click on a text field cuts and pastes', async (t) => {
  const qor = await startQor(t);
  await qor.click('[data-testid=composer]');
  await qor.type('Hello');
  await qor.press('Control+a');
  const composer = `document.querySelector('[data-testid=composer]')`;
  // A point 20 pixels right and 10 down from the field's corner lies inside it, where the right
  // click must land.
  const place = await qor.evaluate(`(({ x, y }) => ({ x: x + 20, y: y + 10 }))(${composer}.getBoundingClientRect())`);
  const chooseFromMenu = async (...keys: string[]) => {
    const button = { ...place, button: 'right', clickCount: 1 };
    await qor.command('Input.dispatchMouseEvent', { type: 'mousePressed', ...button });
    await qor.command('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button });
    await qor.waitFor(`document.querySelector(':popover-open')`);
    for (const key of keys) await qor.press(key);
  };
  // A form field has a value, an editable element only its inner text; the expression serves both.
  const text = `(${composer}.value ?? ${composer}.innerText).trim()`;
  // With the whole text selected, the first entry that can be chosen is to cut.
  await chooseFromMenu('Enter');
  await qor.waitFor(`${text} === ''`);
  await chooseFromMenu('Enter'); // nothing is left to cut or copy, so the first is to paste
  await qor.waitFor(`${text} === 'Hello'`);
});

test('provider settings that cannot be used are named before the program ends', async (t) => {
  const settings = { llm: { vendors: { 'openai-compatible': { wire: 'telegraph' } } } } as unknown as AppSettingsPatch;
  // The usual wait would look for a window that does not come with these settings, so the start
  // counts as done once the message is open.
  const qor = await startQor(t, { settings, until: `document.querySelector(':popover-open')` });
  await qor.press('Enter').catch(() => {}); // the window goes before the key comes up
  assert.deepEqual(await qor.ended, { code: 1, signal: null });
});
