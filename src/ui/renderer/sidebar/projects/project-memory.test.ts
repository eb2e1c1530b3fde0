/*
 * Tests the remembered projects against settings held in memory, whose reading and writing can
 * each be made to fail. The preferences and the selection are run on a real memory object, so the
 * tests cover queueing, retrying and merging together with the rules for lists. Most steps change
 * something, let the pending promises run, and then compare the stored settings, the list of
 * writes and the notices given.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { type AppSettings, type AppSettingsPatch, DEFAULT_SETTINGS } from '../../../../shared/app-settings.ts';
import type { SystemSettings } from '../../../../shared/settings/system.ts';
import { ProjectMemory } from './project-memory.ts';
import { ProjectPreferences } from './project-preferences.ts';
import { ProjectSelection } from './project-selection.ts';

/**
 * Waits for the next setImmediate callback, by which time the chains of resolved promises have
 * run. Assertions about reads or writes need this wait, because both finish asynchronously.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

/** Settings on a disk that can fail, and a window that remembers projects in them. */
function open(saved: Partial<SystemSettings>, readable = true) {
  const disk = { system: { ...DEFAULT_SETTINGS.system, ...saved }, readable, writable: true };
  const writes: AppSettingsPatch['system'][] = [];
  const said: string[] = [];
  // Does nothing until the memory subscribes in its constructor; from then on it holds the
  // memory's own handler.
  let push = (_settings: AppSettings) => {};
  // The system part is copied at each call, so later changes to the disk don't alter settings that
  // were already handed out.
  const settings = () => ({ ...DEFAULT_SETTINGS, system: { ...disk.system } });
  const memory = new ProjectMemory({
    readSettings: async () => (disk.readable ? settings() : Promise.reject(new Error('disk'))),
    patchSettings: async ({ system }) => {
      if (!disk.writable) throw new Error('refused');
      writes.push(system);
      Object.assign(disk.system, system);
      return settings();
    },
    onSettingsUpdated: (handler) => ((push = handler), () => {}),
    onUnreadable: () => said.push('unreadable'),
    onWaiting: () => said.push('waiting'),
  });
  // Changes the disk and announces it without going through patchSettings, as a change from
  // elsewhere would arrive; it therefore doesn't count in writes.
  const pushSystem = (system: Partial<SystemSettings>) => {
    Object.assign(disk.system, system);
    push(settings());
  };
  return { disk, memory, writes, said, pushSystem };
}

test('changes made before the settings arrive are added to what is stored', async () => {
  const { disk, memory, writes, said } = open({
    pinnedProjectRoots: ['/a', '/b'],
    projectLabels: { '/a': 'Alpha' },
    lastViewByProject: { '/a': { view: 'memory' }, '/b': { view: 'routines' } },
  });
  const preferences = new ProjectPreferences(memory);
  const selection = new ProjectSelection(memory, noProjects);
  // No settle comes before these three changes, so the read is still under way and they queue up
  // on empty lists.
  preferences.toggleProjectPin('/c');
  preferences.setProjectLabel('/c', ' Gamma ');
  selection.recordLastView('/a', { view: 'home' });
  assert.equal(preferences.isProjectPinned('/c/'), true, 'it shows at once');
  await settle();
  const { pinnedProjectRoots, projectLabels, lastViewByProject } = disk.system;
  assert.deepEqual(pinnedProjectRoots, ['/a', '/b', '/c']);
  assert.deepEqual(projectLabels, { '/a': 'Alpha', '/c': 'Gamma' });
  assert.deepEqual(lastViewByProject, { '/a': { view: 'home' }, '/b': { view: 'routines' } });
  // Three queued changes go out as one patch, and nothing was reported as failing.
  assert.deepEqual([writes.length, said], [1, []]);
});

test('while the settings can be neither read nor written, changes wait and the user hears of it once', async () => {
  // Only setTimeout is faked: retries wait for a tick, while settle still works because it uses
  // setImmediate.
  mock.timers.enable({ apis: ['setTimeout'] });
  const { disk, memory, writes, said } = open({ pinnedProjectRoots: ['/a'] }, false);
  await settle();
  const preferences = new ProjectPreferences(memory);
  assert.deepEqual([memory.getSnapshot().state, said], ['unreadable', ['unreadable']]);
  preferences.toggleProjectPin('/b');
  await settle();
  preferences.toggleProjectPin('/c');
  await settle();
  // By now three reads have failed, so the next retry is due after 8000 ms. The tick reaches it;
  // this time the read succeeds and the write is refused.
  Object.assign(disk, { readable: true, writable: false });
  mock.timers.tick(60_000);
  await settle();
  assert.deepEqual(preferences.pinnedProjectRoots, ['/a', '/b', '/c']);
  // Four attempts failed, yet each notice was given once.
  assert.deepEqual([writes, said], [[], ['unreadable', 'waiting']]);

  disk.writable = true;
  // The refused write set a retry at 16,000 ms, which this tick covers.
  mock.timers.tick(60_000);
  await settle();
  assert.deepEqual(writes, [{ pinnedProjectRoots: ['/a', '/b', '/c'] }]);
  mock.timers.reset();
});

test('what another window changed meanwhile stays', async () => {
  const { disk, memory, pushSystem } = open({ pinnedProjectRoots: ['/a'] });
  const preferences = new ProjectPreferences(memory);
  await settle();
  disk.writable = false;
  preferences.toggleProjectPin('/b');
  await settle();
  // The push replaces the stored list while '/b' still waits, so '/b' is added again behind '/z'.
  pushSystem({ pinnedProjectRoots: ['/a', '/z'] });
  assert.deepEqual(preferences.pinnedProjectRoots, ['/a', '/z', '/b']);
  disk.writable = true;
  // Unpins '/a' and starts another write at once, without waiting for the retry. Both waiting
  // changes are applied to ['/a', '/z'], which leaves ['/z', '/b'].
  preferences.toggleProjectPin('/a');
  await settle();
  assert.deepEqual(disk.system.pinnedProjectRoots, ['/z', '/b']);
});

const project = (projectRoot: string, isDefault = false) => ({ projectRoot, projectName: projectRoot, isDefault });
/**
 * A project list that is ready from the start and doesn't signal changes.
 */
const listOf = (...projects: ReturnType<typeof project>[]) => ({
  subscribe: () => () => {},
  getSnapshot: () => ({ state: 'ready' as const, projects }),
});
const noProjects = listOf();

// Each row gives a name, the saved selection, the open projects besides '/home', the selection
// that should show, and the one that should be written. Undefined in the last place means that no
// selection is expected in the first write; undefined projects means an empty list, without even
// '/home'.
for (const [name, saved, projects, shown, stored] of [
  ['the saved project', { kind: 'root', root: '/b/' }, ['/b'], { kind: 'root', root: '/b' }, undefined],
  ['all projects', { kind: 'all' }, ['/b'], { kind: 'all' }, undefined],
  ['no project while none is open', { kind: 'all' }, undefined, undefined, undefined],
  ['the default one at first', undefined, ['/b'], { kind: 'root', root: '/home' }, undefined],
  ['the default one instead of one that is gone', { kind: 'root', root: '/gone' }, ['/b'], home(), home()],
] as const) {
  test(`the window shows ${name}`, async () => {
    // Keeps warnings out of the test output.
    mock.method(console, 'warn', () => {});
    const { memory, writes } = open({ ...(saved && { projectSelection: saved }) });
    const list = projects ? listOf(project('/home', true), ...projects.map((root) => project(root))) : noProjects;
    const selection = new ProjectSelection(memory, list);
    await settle();
    assert.deepEqual(selection.getSnapshot().selection, shown);
    assert.deepEqual(writes[0]?.projectSelection, stored);
    mock.restoreAll();
  });
}

/**
 * Has to be a function declaration: the table above calls it while the module loads, which works
 * because declarations are hoisted.
 */
function home() {
  return { kind: 'root', root: '/home' } as const;
}

test('the latest projects are remembered, and those that were closed forgotten', async () => {
  const roots = Array.from({ length: 12 }, (_, index) => `/p${index}`);
  const { memory, disk } = open({
    recentProjectRoots: ['/gone', '/p1'],
    expandedProjectRoots: ['/gone', '/p2'],
    lastViewByProject: { '/p3': { view: 'home' } },
  });
  const selection = new ProjectSelection(memory, listOf(...roots.map((root) => project(root))));
  await settle();
  // '/gone' isn't among the open projects, so it is dropped from both stored lists without any
  // call from the test.
  assert.deepEqual([disk.system.recentProjectRoots, disk.system.expandedProjectRoots], [['/p1'], ['/p2']]);
  for (const root of [...roots, '/p3']) selection.selectRoot(root);
  const recent = selection.getSnapshot().recentProjectRoots;
  // Thirteen selections are cut to ten, newest first. '/p3' was selected twice and leads because
  // of the second time.
  assert.deepEqual([recent.length, recent.slice(0, 3)], [10, ['/p3', '/p11', '/p10']]);
  assert.throws(() => selection.selectRoot('/gone'), /^Error: project-not-open:/);
  assert.throws(() => selection.recordLastView(' ', { view: 'home' }), /^Error: project-root-invalid:/);
  selection.forgetProject('/p3');
  await settle();
  assert.deepEqual([disk.system.recentProjectRoots?.includes('/p3'), disk.system.lastViewByProject], [false, {}]);
});
