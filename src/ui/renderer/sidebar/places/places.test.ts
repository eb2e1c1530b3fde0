/*
 * Checks the ViewHistory with its steps back and on, the path of segments that leads to a view,
 * and the short contexts that tell projects of one name apart. The latter two are tables with one
 * test for each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { t } from '../../../../i18n/runtime.ts';
import { shortestProjectContexts } from '../projects/shortest-project-contexts.ts';
import { type Place, ViewHistory } from './view-history.ts';
import { viewPathSegments } from './view-path-segments.ts';

const at = (view: string, projectRoot?: string): Place => ({ view, ...(projectRoot && { projectRoot }) });

test('going back and on through the places of the window', () => {
  const visited: string[] = [];
  // Visits the place it was sent to, as a window does that reports each change of view.
  const history: ViewHistory = new ViewHistory(at('home'), (place) => {
    visited.push(place.view);
    history.visit(place);
  });
  history.visit(at('home', '/a')); // only now the project is known
  assert.equal(history.getSnapshot().depth, 1);
  // The second 'memory' is the same place and adds nothing, so the history is home, memory,
  // routines, starred.
  for (const view of ['memory', 'memory', 'routines', 'starred']) history.visit(at(view, '/a'));
  history.goBack();
  history.goBack();
  assert.deepEqual(visited, ['routines', 'memory']);
  assert.deepEqual([history.getSnapshot().backTo?.view, history.getSnapshot().forwardTo?.view], ['home', 'routines']);
  // A new visit after going back drops routines and starred. Home, memory and insights remain, so
  // the depth is 3 and goForward calls nothing.
  history.visit(at('insights', '/a'));
  history.goForward();
  const { canGoForward, depth } = history.getSnapshot();
  assert.deepEqual([canGoForward, depth, visited.length], [false, 3, 2]);
  // Sixty more places on top of three would make 63, but the depth stops at 50.
  for (let step = 0; step < 60; step += 1) history.visit(at(step % 2 ? 'home' : 'memory', `/p${step}`));
  assert.equal(history.getSnapshot().depth, 50);
});

test('a history of one place begins anew with its reset key', () => {
  // Begun as not settled: the first settled visit replaces '/a' with '/b' and the depth stays 1.
  // The next visit is a real step, with '/b' behind it.
  const history = new ViewHistory(at('home', '/a'), () => {}, false);
  history.visit(at('home', '/b'), true);
  assert.equal(history.getSnapshot().depth, 1);
  history.visit(at('home', '/a'));
  assert.equal(history.getSnapshot().backTo?.projectRoot, '/b');
});

/**
 * Only the inbox has a label; the other plugin view falls back to 'cal', the middle part of its
 * key.
 */
const names = { t, pluginViewLabel: (key: string) => (key === 'plugin:mail:inbox' ? 'Inbox' : undefined) };
for (const [place, sessionProject, path] of [
  [{ view: 'settings' }, undefined, 'settings=Settings > settings:llm=Models'],
  [{ view: 'settings', settingsTab: 'about' }, undefined, 'settings=Settings > settings:about=About'],
  [at('plugin:mail:inbox'), undefined, 'plugins=Plugins > plugin:mail:inbox=Inbox'],
  [at('plugin:cal:month'), undefined, 'plugins=Plugins > plugin:cal:month=cal'],
  [at('home'), { projectName: 'atlas' }, 'projects=Projects > home=atlas'],
  [at('home'), undefined, 'home=Chats'],
  [at('work-board'), { projectName: 'atlas' }, 'work-board=Work board'],
] as const) {
  test(`the path to ${path}`, () => {
    const segments = viewPathSegments(place, { ...names, sessionProject });
    assert.equal(segments.map(({ key, label }) => `${key}=${label}`).join(' > '), path);
  });
}

// Each row has the roots and the contexts expected for them. Two folders both named x need one
// level more, giving a/x and b/x. A slash at the end is ignored, backslashes divide as well, and
// roots that are the same apart from that slash are shown whole.
for (const [roots, contexts] of [
  [
    ['/a/x/app', '/b/x/app'],
    ['a/x', 'b/x'],
  ],
  [
    ['/a/app', '/b/app/'],
    ['a', 'b'],
  ],
  [
    ['app', '/app', '/'],
    ['app', '/app', '/'],
  ],
  [
    ['C:\\work\\app', '/x/lib'],
    ['work', 'x'],
  ],
  [
    ['/x/app', '/x/app/'],
    ['/x/app', '/x/app'],
  ],
] as const) {
  test(`projects at ${roots.join(' and ')} are told apart`, () => {
    // All get the same name, so only the roots can tell them apart.
    const projects = roots.map((projectRoot) => ({ projectRoot, projectName: 'app', isDefault: false }));
    assert.deepEqual(shortestProjectContexts(projects), contexts);
  });
}
