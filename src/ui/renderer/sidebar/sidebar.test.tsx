/*
 * Renders the sidebar over the fake host and plays the user's part with keys, clicks and context
 * menus. Results are read from the DOM and its focus, from the arguments that host channels
 * received, and from mocked service methods. Since a native menu cannot be clicked in the page, a
 * test fires the context menu event, looks at the recorded commands and answers with `choose`,
 * which takes the newest menu.
 */
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { ATLAS, HOME, openSidebar, session, WEB } from './sidebar.fixture.tsx';
import { projectSlug } from './projects/project-slug.ts';

// Unmounting keeps the next test from finding the same test ids twice, and restoring puts back
// mocked globals such as `console.warn`.
afterEach(() => {
  cleanup();
  mock.restoreAll();
});

/**
 * Gives the key of a tree row, such as `session:a`, or the tag name, such as `TEXTAREA`, for an
 * element that has none.
 */
const focused = () => document.activeElement?.getAttribute('data-tree-key') ?? document.activeElement?.tagName;

test('the tree goes by key from row to row, opens and folds', async () => {
  const user = userEvent.setup();
  // `run` names `a` as its origin, so it shows only while `a` is unfolded. The three hidden
  // conversations give the tree its last row, `more:project`.
  const { argsOf, services } = await openSidebar({
    rows: [
      session('a', { hasChildren: true }),
      session('run', { family: 'subagent', originSessionId: 'a' }),
      session('b', { modifiedAt: '2026-01-01T00:00:00Z' }),
    ],
    hiddenRoots: { [ATLAS]: 3 },
  });
  // Both are mocked so that nothing really opens; the ids they were called with are compared
  // below.
  const opened = mock.method(services.conversationActions, 'open', async () => true);
  const beside = mock.method(services.conversationActions, 'openBeside', async () => true);
  act(() => screen.getByTestId('sidebar-session-a').focus());
  const steps: string[] = [];
  // The focus is noted after each key because one key can do two things in turn: the first
  // ArrowRight unfolds `a`, the second goes to its child. ArrowUp on the first row stays there.
  for (const key of ['ArrowRight', 'ArrowRight', 'ArrowLeft', 'ArrowLeft', 'ArrowUp', 'ArrowDown', 'End', 'Home']) {
    await user.keyboard(`{${key}}`);
    steps.push(`${key}: ${focused()}`);
  }
  assert.deepEqual(steps, [
    'ArrowRight: session:a', // unfolds
    'ArrowRight: session:run',
    'ArrowLeft: session:a',
    'ArrowLeft: session:a', // folds
    'ArrowUp: session:a',
    'ArrowDown: session:b',
    'End: more:project',
    'Home: session:a',
  ]);
  assert.equal(screen.queryByTestId('sidebar-session-run'), null);
  // Enter opens `a`, the space after ArrowDown opens `b`, and Alt with Enter opens `b` beside.
  await user.keyboard('{Enter}{ArrowDown} {Alt>}{Enter}{/Alt}');
  assert.deepEqual(
    [opened, beside].map(({ mock: { calls } }) => calls.map(({ arguments: [id] }) => id)),
    [['a', 'b'], ['b']],
  );
  await user.keyboard('{End}');
  // `fireEvent.keyDown` returns false once a handler has called `preventDefault`, so true means
  // that the key was left alone.
  const press = (init: KeyboardEventInit) => fireEvent.keyDown(document.activeElement!, init);
  const left = [
    { key: 'F2' },
    { key: 'ArrowRight' },
    { key: 'ArrowLeft' },
    { key: 'Enter', altKey: true },
    { key: 'x' },
  ];
  assert.deepEqual(left.map(press), [true, true, true, true, true], 'keys that mean nothing here are left to others');
  // The focus is still on `more:project`, where Enter asks for more: the newest request must carry
  // a limit of 40 for ATLAS.
  await user.keyboard('{Enter}');
  const latest = argsOf('qor:chat:sessions').at(-1)![0] as { sidebar: { rootLimits: object } };
  assert.deepEqual(latest.sidebar.rootLimits, { [ATLAS]: 40 });
});

/**
 * The order counts, both in the comparison and in the variants below: `with(2, …)` replaces
 * `mark-unread` and `with(6, …)` replaces `archive`, each in a copy.
 */
const main = ['open', 'open-split', 'mark-unread', 'rename', 'share', 'copy', 'archive', 'delete', 'pin'];
for (const [name, row, commands] of [
  ['a conversation', session('a'), main],
  ['an unread one', session('a', { unreadSince: 'x' }), main.with(2, 'mark-read')],
  ['one that answers', session('a', { running: true }), main.filter((id) => id !== 'rename' && id !== 'archive')],
  [
    'an archived one that answers',
    session('a', { running: true, archivedAt: 'x' }),
    main.with(6, 'unarchive').filter((id) => id !== 'rename'),
  ],
  ['a run of a routine', session('a', { family: 'routine' }), ['open']],
  ['a run that this window cannot show', session('a', { family: 'subagent' }), []],
] as const) {
  test(`the menu of ${name}`, async () => {
    const { menus } = await openSidebar({ rows: [row] });
    fireEvent.contextMenu(screen.getByTestId('sidebar-session-a'));
    // When no menu was requested at all, the offer counts as empty.
    const offered = menus.at(-1)?.commands ?? [];
    assert.deepEqual(
      offered,
      commands.map((id) => `conversation.${id}`),
    );
  });
}

test('a conversation is renamed in its row; blanks, Escape and a click elsewhere change nothing', async () => {
  const user = userEvent.setup();
  const { choose, argsOf } = await openSidebar({
    rows: [session('a')],
    answers: { 'qor:chat:session-update': () => ({ ok: true }) },
  });
  const row = screen.getByTestId('sidebar-session-a');
  const begin = async () => {
    fireEvent.contextMenu(row);
    act(() => choose('conversation.rename'));
    return screen.getByTestId('sidebar-session-rename-a');
  };
  // Blanks are trimmed to nothing, so Enter commits no title, but it still ends the edit and gives
  // the focus back to the row.
  await user.clear(await begin());
  await user.keyboard('   {Enter}');
  assert.equal(focused(), 'session:a');
  // F2 on the focused row begins the edit without a menu; Escape then drops the typed `other`.
  await user.keyboard('{F2}other{Escape}');
  await begin();
  // The click moves the focus to the composer, and the row must not take it back.
  await user.click(screen.getByLabelText('composer'));
  assert.equal(focused(), 'TEXTAREA');
  assert.deepEqual(argsOf('qor:chat:session-update'), []);
  await begin();
  // The old title is selected when the field opens, so typing replaces it; the blanks around the
  // new one are trimmed.
  await user.keyboard(' New name {Enter}');
  assert.deepEqual(argsOf('qor:chat:session-update'), [[{ sessionId: 'a', title: 'New name' }]]);
});

test('a project is removed after a warning, and comes back', async () => {
  const user = userEvent.setup();
  const notices: { message: string; action?: { run: () => void } }[] = [];
  const slug = projectSlug(ATLAS);
  // ATLAS starts out expanded so that its removal has something to clear from the settings.
  const { services, choose, menus, argsOf, settings } = await openSidebar({
    system: { projectSelection: { kind: 'all' }, expandedProjectRoots: [ATLAS] },
    rows: [session('a')],
    answers: {
      'qor:workspace:preview-remove-root': () => ({
        ok: true,
        counts: { streamingSessions: 1, pathGrants: 0, routines: 2, detachableSessions: 5 },
      }),
      'qor:workspace:remove-root': () => ({ ok: true, removed: ATLAS, roots: [], prunedGrants: 0, undoToken: 'again' }),
      'qor:workspace:pick-root': () => ({ ok: true, roots: [], added: ATLAS }),
    },
  });
  // Replacing `notify` this late works because the sidebar looks it up at each call.
  Object.assign(services, { notify: (notice: (typeof notices)[0]) => notices.push(notice) });
  act(() => void services.mainSurfaces.create('terminal', { projectRoot: ATLAS }));
  const { tabId } = services.mainSurfaces.getSnapshot()[0]!;

  fireEvent.contextMenu(screen.getByTestId(`sidebar-project-${projectSlug(HOME)}`));
  // HOME is the default project, and its menu does not offer removal.
  assert.equal(menus.at(-1)!.commands.includes('project.remove'), false);
  const ask = async () => {
    fireEvent.contextMenu(screen.getByTestId(`sidebar-project-${slug}`));
    act(() => choose('project.remove'));
    return screen.findByTestId('remove-project-dialog');
  };
  const dialog = await ask();
  // The terminal comes from the surface opened above. Of the counts, 1 streaming session and 2
  // routines each make a line, while 0 path grants and 5 detachable sessions make none.
  assert.deepEqual(
    [...dialog.querySelectorAll('li')].map((loss) => loss.dataset.testid?.slice('remove-project-loss-'.length)),
    ['closingTerminals', 'streamingSessions', 'routines'],
  );
  assert.ok(screen.getByTestId('remove-project-keeps'));
  assert.equal(document.activeElement, screen.getByTestId('remove-project-cancel'));
  // Cancel has the focus, so a hasty Enter closes the question and removes nothing.
  await user.keyboard('{Enter}');
  assert.deepEqual(argsOf('qor:workspace:remove-root'), []);

  await ask();
  await user.click(screen.getByTestId('remove-project-confirm'));
  await waitFor(() => assert.equal(notices.at(-1)?.message, 'atlas was removed.'));
  assert.deepEqual([services.mainSurfaces.get(tabId), settings().expandedProjectRoots], [undefined, []]);
  // The notice's action picks the root again, passing the `undoToken` of the removal as
  // `ackToken`.
  notices.at(-1)!.action!.run();
  await waitFor(() => assert.equal(notices.at(-1)?.message, 'atlas is back.'));
  assert.deepEqual(argsOf('qor:workspace:pick-root'), [[{ ackToken: 'again' }]]);
});

test('the user goes to another project by typing a part of its name or path', async () => {
  const user = userEvent.setup();
  const { services } = await openSidebar({ system: { recentProjectRoots: [ATLAS] } });
  await user.click(screen.getByTestId('sidebar-project-switcher'));
  // ATLAS is a recent project, so `atlas` stands twice: near the top, and again in its place among
  // the roots.
  assert.deepEqual(
    screen.getAllByRole('option').map(({ title }) => title),
    ['All projects', 'atlas', 'Workspace', 'atlas', 'web', 'Add project'],
  );
  // Case is ignored and the path counts: `WORK/w` is found in `/work/web` but in neither other
  // root, which leaves `web` and `Add project`.
  await user.keyboard('WORK/w');
  assert.equal(screen.getAllByRole('option').length, 2);
  await user.keyboard('{ArrowUp}');
  assert.equal(screen.getByTestId('project-menu-add').dataset.active, 'true', 'the list goes round');
  await user.keyboard('{ArrowDown}{Enter}');
  assert.equal(screen.queryByTestId('project-menu'), null);
  assert.equal(services.projectSelection.getSnapshot().selectedProject?.projectRoot, WEB);
});

test('something new opens in the project that is shown, else in one that is asked for', async () => {
  const user = userEvent.setup();
  const { services } = await openSidebar({ collapsed: true });
  const launched = mock.method(services.surfaceCommands, 'launch', () => {});
  await user.click(await screen.findByLabelText('New terminal in atlas'));
  assert.equal(screen.queryByTestId('sidebar-launch-web'), null, 'this window shows no pages');
  // With no single project selected, the launcher opens a picker first, and the project chosen
  // there is passed to `launch`.
  act(() => services.projectSelection.selectAll());
  await user.click(screen.getByLabelText('New folder view: choose a project'));
  await user.click(screen.getByTestId(`project-picker-project-${projectSlug(WEB)}`));
  assert.deepEqual(
    launched.mock.calls.map(({ arguments: call }) => call),
    [
      ['terminal', ATLAS],
      ['folder', WEB],
    ],
  );
});

test('while the projects cannot be read, a launcher asks for them again', async () => {
  mock.method(console, 'warn', () => {});
  const { argsOf } = await openSidebar({
    collapsed: true,
    answers: { 'qor:workspace:list-roots': () => ({ ok: false, error: 'settings-unreadable' }) },
  });
  // Opening the sidebar has asked for the roots already, so the count is taken before the click,
  // which must add exactly one.
  const before = argsOf('qor:workspace:list-roots').length;
  await userEvent.click(await screen.findByLabelText(/^New chat: projects could not be read/));
  assert.equal(argsOf('qor:workspace:list-roots').length, before + 1);
});
