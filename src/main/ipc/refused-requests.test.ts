/*
 * Sends requests that must be refused to the handlers of seven domains, registered together over
 * one temporary home. First every registered channel is asked by senders that are not admitted,
 * then chosen channels get values that are no request. The tests share the home, the windows and
 * the settings, so each one checks that nothing there has changed.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { CHANNELS } from '../../contract/channels.ts';
import { AuditLogger } from '../permissions/audit/audit-logger.ts';
import { PersonaPromptStore } from '../prompts/persona-prompt-store.ts';
import { openSettings } from '../settings/settings-service.fixture.ts';
import { domains } from './domains.ts';
import type { IpcHandlerContext } from './register-ipc.ts';
import { openTestWindows } from './window-requests.fixture.ts';

// What a page may not ask, asked of every handler of the settings pages at once.
const home = mkdtempSync(join(tmpdir(), 'qor-refused-'));
// Set before the services below are built. The imports have already run, so only what reads the
// variable from here on gets the temporary folder.
process.env.QOR_HOME = home;
after(() => rmSync(home, { recursive: true }));

const windows = openTestWindows();
const settingsService = openSettings(home);
const logger = new AuditLogger();
const personaPromptStore = new PersonaPromptStore();
const context = { ...windows.context, settingsService, auditLogger: logger, personaPromptStore };
const names = ['settings', 'onboarding', 'prompts', 'homeDocs', 'usage', 'audit', 'diagnostics'] as const;
// Each domain receives an empty links object of its own, so none finds anything that another one
// lends.
for (const name of names) domains[name]!(context as unknown as IpcHandlerContext, {});

/**
 * Taken after registration, so files that the services or domains create on their way up are not
 * mistaken for a change. Files are only counted; settings are compared by value.
 */
const before = { settings: settingsService.getAll(), files: readdirSync(home, { recursive: true }).length };
const assertUntouched = () => {
  assert.deepEqual(settingsService.getAll(), before.settings);
  assert.equal(readdirSync(home, { recursive: true }).length, before.files);
};

test('a frame inside a page, and a window that is none of ours, are answered by no handler', async () => {
  // Equal to the main window in all but its id, so the id alone has to give it away.
  const foreign = { ...windows.main, contents: { ...windows.main.contents, id: 99 } };
  const channels = windows.channels();
  // Keeps the loop from passing because hardly any channel was registered.
  assert.ok(channels.length > 50);
  for (const channel of channels) {
    for (const answer of [windows.askRaw(channel, [], windows.main, false), windows.askRaw(channel, [], foreign)]) {
      assert.equal(((await answer) as { error: string }).error, 'unauthorized-frame', channel);
    }
  }
  const refused = windows.audit.map(({ input }) => JSON.parse(input).channel);
  // Compared as sets, because each channel is refused twice and so has more than one audit row.
  assert.deepEqual(new Set(refused), new Set(channels));
  assertUntouched();
});

const { settings, tour, onboarding, prompts, homeDocs, usage, audit } = CHANNELS;
/**
 * Picked by name, so a new subscription channel is tested without being added here, unless its
 * name contains Updated or UseApi.
 */
const subscriptions = Object.entries(settings).flatMap(([name, channel]) =>
  name.startsWith('subscription') && !/Updated|UseApi/.test(name) ? [channel] : [],
);
for (const channel of [
  ...[settings.update, settings.setApiKey, settings.deleteApiKey, settings.setWebApiKey, settings.deleteWebApiKey],
  ...[settings.listLlmModels, ...subscriptions],
  ...[tour.markComplete, tour.dismiss, tour.start, onboarding.answer, prompts.save, prompts.delete],
  ...[homeDocs.markerRead, homeDocs.packagedApply, homeDocs.markerKeepMine, homeDocs.customUpdate],
  ...[homeDocs.mergeRun, homeDocs.mergeApply, usage.range, usage.exportCsv, audit.search],
]) {
  test(`${channel} takes nothing else for a request`, async () => {
    // The value is sent as first and second argument, so a handler that reads either one meets it.
    for (const value of [null, -1, [[]]]) {
      // A handler that throws has refused as well; only an answer that says ok fails the test.
      const answer = await windows.askRaw(channel, [value, value]).catch(() => ({ ok: false }));
      assert.equal((answer as { ok: boolean }).ok, false, JSON.stringify(value));
    }
    assertUntouched();
  });
}
