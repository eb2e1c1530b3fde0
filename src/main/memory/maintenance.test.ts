/*
 * Runs the memory services against a memory from the fixture, with small objects in place of the
 * reviewer whose answers each test scripts. A test changes `reply`, `text` or a flag between
 * calls, so its assertions depend on the order of the steps before them. The first two tests cover
 * the preference profile and its waiting times, the third the overviews, the fourth the order of
 * idle work, and the last one the watching of files.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { MemoryConsolidationService } from './consolidation.ts';
import { IdleScheduler } from './idle-scheduler.ts';
import { MemoryMaintenanceCoordinator } from './maintenance.ts';
import { startMemory } from './memory.fixture.ts';
import { PreferenceRefreshService } from './preference-refresh.ts';

const MINUTE = 60_000;
/**
 * Both headings have text below them, which makes this profile acceptable; a reply that ends at
 * the bare Summary heading is refused further down.
 */
const PROFILE = '# User Preferences\n\n## Summary\nShort.\n\n## Standing Constraints\nNone.';

test('the profile is replaced by a whole new one, and never over what the user wrote meanwhile', async (t) => {
  const { memoryManager } = startMemory(t);
  await memoryManager.updateAgentsMd('Be brief. </qor-preference-source>');
  await memoryManager.updateUserPreferences('Likes tea.');
  await memoryManager.saveMemory('Fact', 'The sky is blue.', { kind: 'fact' }, 'user');
  const { entry } = await memoryManager.saveMemory('Tone', 'Write plainly.', { kind: 'preference' }, 'user');
  // The fence around the profile must come off: the stored text is expected to be the bare profile
  // with one newline at its end. The reviewer looks `reply` up at each call, so a later assignment
  // changes its next answer.
  let reply = async () => ({ text: `\`\`\`markdown\n${PROFILE}\n\`\`\``, isCut: false });
  const prompts: string[] = [];
  const memoryReviewer = {
    reviewWithEnd: (_task: string, prompt: string) => {
      prompts.push(prompt);
      return reply();
    },
  };
  const service = new PreferenceRefreshService({ memoryManager, memoryReviewer });
  // The second call begins while the first is under way, and both must answer with the very same
  // object, not merely an equal one.
  const [refreshed, same] = await Promise.all([service.refresh({ reason: 'a' }), service.refresh({ reason: 'b' })]);
  assert.equal(refreshed, same);
  // The note of kind `fact` is missing here on purpose, since only the preference note joins the
  // two documents as a source.
  assert.deepEqual(refreshed.sources, [
    '~/.qor/AGENTS.md',
    '~/.qor/user-preferences.md',
    `~/.qor/memories/${entry.filename}`,
  ]);
  // The pattern counts only closing tags that fill a whole line, one for each of the three
  // sources. The tag inside the text of AGENTS.md follows other words and does not count.
  assert.equal(prompts[0]!.match(/^<\/qor-preference-source>$/gm)?.length, 3);
  assert.equal(memoryManager.getUserPreferences(), `${PROFILE}\n`);

  // Nothing at all, a section without text, and a whole profile that is marked as cut off are all
  // refused as incomplete.
  for (const [text, isCut] of [
    ['', false],
    ['# User Preferences\n\n## Summary', false],
    [PROFILE, true],
  ] as const) {
    reply = async () => ({ text, isCut });
    await assert.rejects(service.refresh({ reason: 'user' }), { code: 'user-preferences-incomplete-result' });
  }
  // The user's edit lands while the reviewer is still answering, so the finished profile must be
  // dropped and the edit must stay.
  reply = async () => {
    await memoryManager.updateUserPreferences('Mine.');
    return { text: PROFILE, isCut: false };
  };
  await assert.rejects(service.refresh({ reason: 'user' }), { code: 'user-preferences-changed-during-refresh' });
  assert.equal(memoryManager.getUserPreferences(), 'Mine.');
  await memoryManager.updateUserPreferences('x'.repeat(6_001));
  await assert.rejects(service.refresh({ reason: 'user' }), { code: 'user-preferences-too-long' });
});

test('idle work waits an hour after it was done and a minute after it failed', async (t) => {
  // Only the date is mocked. Promises settle as usual, and time passes just where `after` moves
  // it.
  t.mock.timers.enable({ apis: ['Date'], now: 1_000 * MINUTE });
  const { memoryManager } = startMemory(t);
  let calls = 0;
  let text = PROFILE;
  const memoryReviewer = {
    reviewWithEnd: async () => {
      calls += 1;
      return { text, isCut: false };
    },
  };
  let isEnabled = false;
  const service = new PreferenceRefreshService({
    memoryManager,
    memoryReviewer,
    isIdleRefreshEnabled: () => isEnabled,
  });
  const after = async (minutes: number) => {
    t.mock.timers.tick(minutes * MINUTE);
    await service.runOnIdle();
    return calls;
  };
  assert.equal(await after(0), 0);
  isEnabled = true;
  // The first call is due at once, at 30 minutes it still waits, and at 61 minutes it runs again:
  // 1, 1, 2.
  assert.deepEqual([await after(0), await after(30), await after(31)], [1, 1, 2]);
  text = '';
  // An hour after the last success the third call is made and fails on the empty text. Half a
  // minute later it still waits, and after a full minute it tries again: 3, 3, 4.
  assert.deepEqual([await after(60), await after(0.5), await after(0.5)], [3, 3, 4]);
});

test('the notes of each place are summed up when they changed', async (t) => {
  const { memoryManager } = startMemory(t);
  const project = { projectRoot: '/work/here' };
  await memoryManager.saveMemory('A', 'Everywhere.', {}, 'user');
  await memoryManager.saveMemory('B', 'Here.', project, 'user');
  const prompts: string[] = [];
  let reply = async () => 'All in short.';
  const memoryReviewer = {
    review: (_task: string, prompt: string) => {
      prompts.push(prompt);
      return reply();
    },
  };
  let isEnabled = false;
  const needs = { memoryManager, memoryReviewer, isIdleConsolidationEnabled: () => isEnabled };
  const service = new MemoryConsolidationService(needs);
  // The last item is the number of prompts so far, not of this refresh alone, so an unchanged
  // number proves that the reviewer was not asked.
  const statuses = async (reason: string) => {
    const { global, project: own } = await service.refresh({ reason, project });
    return [global.status, own?.status, prompts.length];
  };
  // Idle work is switched off here, so nothing is asked although both notes are new. The user's
  // own request in the next line ignores that switch.
  assert.deepEqual(await statuses('idle'), ['up-to-date', 'up-to-date', 0]);
  assert.deepEqual(await statuses('user'), ['updated', 'updated', 2]);
  assert.match(prompts[1]!, /overview for this exact project from[^]*\nHere\.\n/);
  assert.doesNotMatch(prompts[1]!, /Everywhere/);
  assert.deepEqual(await statuses('user'), ['up-to-date', 'up-to-date', 2]);

  isEnabled = true;
  await memoryManager.saveMemory('C', 'More.', {}, 'user');
  reply = async () => ' ';
  await assert.rejects(service.refresh({ reason: 'user' }), { code: 'memory-consolidation-empty-result' });
  // A note that is saved during the review makes the finished overview outdated, and it must be
  // refused.
  reply = async () => {
    await memoryManager.saveMemory('D', 'Meanwhile.', {}, 'user');
    return 'Too late.';
  };
  await assert.rejects(service.refresh({ reason: 'idle' }), { code: 'memory-sources-changed-during-consolidation' });
  // There are still notes without an overview, yet the idle request leaves them alone because the
  // one before it failed.
  assert.equal((await service.refresh({ reason: 'idle' })).global.status, 'up-to-date', 'it waits after a failure');
  assert.equal(
    (await service.refresh({ reason: 'user', project: { projectRoot: '/empty' } }).catch(() => undefined))?.project,
    undefined,
  );
});

test('while nobody works the steps run in their order, until the host ends', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  let isBusy = true;
  const idleScheduler = new IdleScheduler({ isBusy: () => isBusy });
  const steps: string[] = [];
  // The steps refer to the coordinator and the coordinator is built from the steps, so it is
  // declared first and assigned below.
  let coordinator: MemoryMaintenanceCoordinator;
  let stopsAt = '';
  const step = (name: string) => async () => {
    steps.push(name);
    if (name === stopsAt) coordinator.stop();
    // Each step records its name and then fails, so the full list below also proves that a failure
    // does not hold back the next step.
    throw new Error('each may fail');
  };
  coordinator = new MemoryMaintenanceCoordinator({
    idleScheduler,
    memoryCaptureService: { runOnIdle: step('capture') },
    preferenceRefreshService: { runOnIdle: step('preferences') },
    memoryConsolidationService: { refresh: step('consolidation') },
  });
  coordinator.start();
  idleScheduler.signalConversation();
  t.mock.timers.tick(MINUTE);
  assert.deepEqual(steps, [], 'somebody waits for an answer');
  isBusy = false;
  t.mock.timers.tick(MINUTE);
  await coordinator.runOnIdle(); // joins the pass that the scheduler began
  // `splice(0)` empties the list as it hands it over, so the last assertion sees only what ran
  // afterwards.
  assert.deepEqual(steps.splice(0), ['capture', 'preferences', 'consolidation']);
  stopsAt = 'capture';
  await coordinator.runOnIdle();
  // The pass before this one was stopped inside its first step. This call must add nothing, so
  // `capture` stands in the list once.
  await coordinator.runOnIdle();
  assert.deepEqual(steps, ['capture']);
});

test('what the user writes in another program is known soon after', async (t) => {
  const { home, memoryManager } = startMemory(t);
  memoryManager.startPersistentContextWatcher();
  t.after(() => memoryManager.stopPersistentContextWatcher());
  const changed = Promise.withResolvers<void>();
  // Asks again on each turn of the event loop and never calls `load` on the manager, so only the
  // watcher can bring the new text in.
  const load = () => (memoryManager.getAgentsMd() === 'second' ? changed.resolve() : void setImmediate(load));
  writeFileSync(join(home, 'AGENTS.md'), 'first');
  writeFileSync(join(home, 'AGENTS.md'), 'second');
  load();
  await changed.promise;
});
