/*
 * Tests the dock page against its real markup, with a recorded bridge and cards that only note how
 * they were drawn. The page registers its handlers on the bridge when it is made; the tests then
 * call those handlers as the main process would and look at the document. Markup, page and records
 * are made anew before each test.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { beforeEach, test } from 'node:test';
import type { DockGlobals } from '../../bridge/floating-dock-surface.ts';
import type { DockTheme } from '../../contract/types/dock.ts';
import { loadLocaleMessages } from '../../i18n/runtime.ts';
import { type CardSurroundings, DockPage } from './dock-page.ts';

/**
 * The script is cut out because each test makes the page itself.
 */
const markup = readFileSync(`${import.meta.dirname}/index.html`, 'utf8').replace(/<script.*<\/script>/s, '');
type Dock = DockGlobals['qorDock'];
type Events = Extract<keyof Dock, `on${string}`>;

let tell: { [Event in Events]: Parameters<Dock[Event]>[0] };
let closes: number;
let drawn: [panelId: string, CardSurroundings['locale'], scheme: string][];
let removed: number;

beforeEach(() => {
  document.documentElement.innerHTML = markup;
  [tell, closes, drawn, removed] = [{} as typeof tell, 0, [], 0];
  // Any method whose name starts with on stores its handler under that name. Every other call
  // counts as a close, so a new bridge method used by the page would raise that count too.
  const dock = new Proxy({} as Dock, {
    get: (_, name: string) =>
      name.startsWith('on') ? (handler: never) => (tell[name as Events] = handler) : () => (closes += 1),
  });
  new DockPage(dock, document, () => ({
    draw: ({ panelId }, { locale, appearance }) => drawn.push([panelId, locale, appearance.bundleId]),
    remove: () => (removed += 1),
  }));
});

const byId = (id: string) => document.getElementById(id)!;
const theme = (bundleId: string, locale = 'en') =>
  ({ theme: { bundleId, shell: 'dark', tokens: {} }, terminalFontFamily: 'mono', locale }) as unknown as DockTheme;
const mail = { panelId: 'p1', pluginId: 'mail', payload: {}, title: 'Mail', height: 200 };

test('a panel has its title at once and its card as soon as the look is known', () => {
  tell.onMount(mail);
  // A second mount of the same panel changes nothing: title and height stay those of the first.
  tell.onMount({ ...mail, title: 'Other', height: 10 });
  const slot = byId('slot-p1');
  assert.deepEqual([slot.textContent, slot.style.height, drawn], ['Mail', '200px', []]);
  tell.onTheme(theme('nord'));
  assert.deepEqual(drawn, [['p1', 'en', 'nord']]);
  tell.onRetitle({ panelId: 'p1', title: 'Letters' });
  tell.onResize({ panelId: 'p1', height: 90 });
  // Events for a panel that is not mounted must pass without an error.
  for (const event of [tell.onResize, tell.onRetitle, tell.onUnmount]) event({ panelId: 'gone' } as never);
  assert.deepEqual([slot.textContent, slot.style.height], ['Letters', '90px']);
  tell.onUnmount({ panelId: 'p1' });
  assert.deepEqual([byId('slots').childElementCount, removed], [0, 1]);
});

test('an unknown look or language is refused whole', () => {
  tell.onMount(mail);
  tell.onTheme(theme('nord'));
  assert.throws(() => tell.onTheme(theme('pink')), { message: 'Unknown color scheme: pink' });
  // The colour scheme is valid here and only the language is not. That nord stays in place shows
  // that both are checked before either is applied.
  assert.throws(() => tell.onTheme(theme('github-light', 'fr')), { message: 'Unknown dock locale: "fr"' });
  assert.equal(document.documentElement.dataset.scheme, 'nord');
  assert.equal(drawn.length, 1);
});

test('the cards follow the language once it has arrived', async () => {
  tell.onMount(mail);
  tell.onTheme(theme('nord'));
  tell.onTheme(theme('github-dark', 'ko'));
  await loadLocaleMessages('ko');
  // The load has finished by now, but the page's own continuation may not have run. One turn of
  // the event loop lets it.
  await new Promise(setImmediate);
  // The new scheme is drawn at once in the old language, and a second drawing follows when Korean
  // is there.
  assert.deepEqual(drawn, [
    ['p1', 'en', 'nord'],
    ['p1', 'en', 'github-dark'],
    ['p1', 'ko', 'github-dark'],
  ]);
});

test('the activity line shows what is known, and a bar only for a number', () => {
  const shown = () => [
    byId('activity').hidden,
    byId('bar').hidden,
    (byId('bar').firstElementChild as HTMLElement).style.width,
  ];
  // Progress is a share of one, so 1.7 is held at the full width.
  tell.onActivity({ conversation: 'Trip', summary: 'Books a train', progress: 1.7 });
  assert.deepEqual(shown(), [false, false, '100%']);
  assert.equal(byId('summary').textContent, 'Books a train');
  // A number in the form of text does not count: the line stays and the bar goes.
  tell.onActivity({ conversation: 'Trip', summary: 'Waits', progress: '3' as never });
  assert.deepEqual(shown().slice(0, 2), [false, true]);
  tell.onActivity(null);
  assert.deepEqual(shown().slice(0, 2), [true, true]);
  byId('close').click();
  assert.equal(closes, 1);
});
