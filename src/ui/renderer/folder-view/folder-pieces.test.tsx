/*
 * Checks the parts around the folder view one by one: file kinds, zoom steps, the column in its
 * various states and the file card. Components are rendered and read back as plain text, so the
 * expected strings depend on the English wording and on the order of the buttons. Only the last
 * test needs a fake host, which answers the request to open a file.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { installFakeHost } from '../../../../test/fake-host.ts';
import { CHANNELS } from '../../../contract/channels.ts';
import type { WorkspaceEntry } from '../../../contract/types/workspace.ts';
import { FileInfoCard } from './file-info-card.tsx';
import { fileKindOf } from './file-kinds.ts';
import { FolderColumn } from './folder-column.tsx';
import { type ImageZoom, zoomedBy } from './folder-image-viewer.tsx';
import type { FolderColumnState } from './folder-state.ts';

// Without this, columns of earlier tests would stay in the document and getByTestId would throw on
// finding several.
afterEach(cleanup);

// The edge cases: upper-case endings count, only the last ending of archive.tar.gz is looked at,
// and a name that is nothing but a dot and an ending has no kind.
for (const [name, kind] of [
  ['README.MD', 'markdown'],
  ['server.log', 'log'],
  ['photo.jpeg', 'image'],
  ['costs.csv', 'table'],
  ['paper.pdf', 'pdf'],
  ['slides.pptx', 'page'],
  ['app.sqlite', 'database'],
  ['logo.fig', 'design'],
  ['main.ts', 'code'],
  ['notes.txt', 'text'],
  ['archive.tar.gz', 'unknown'],
  ['.env', 'unknown'],
  ['.md', 'unknown'],
] as const) {
  test(`${name} is of the kind ${kind}`, () => assert.equal(fileKindOf(name), kind));
}

test('an image grows by a quarter and stops at eight times its size', () => {
  const zooms: ImageZoom[] = [1];
  // Step n gives 1.25 to the power n: the ninth is 7.45, and the tenth would be 9.31 but is cut to
  // 8.
  for (let step = 0; step < 10; step += 1) zooms.push(zoomedBy(zooms.at(-1)!, 1.25));
  assert.deepEqual(
    [zoomedBy('fit', 1.25), zooms[9], zooms[10]].map((zoom) => Math.round(Number(zoom) * 100)),
    [125, 745, 800],
  );
});

/**
 * The default size lies exactly on the limit for large files, so a plain file shows no size.
 */
const file = (more: Partial<WorkspaceEntry> = {}): WorkspaceEntry => ({
  ...{ name: 'a.pdf', path: '/p/docs/a.pdf', type: 'file', size: 2_000_000, mtimeMs: 1, birthtimeMs: 0 },
  ...more,
});

/**
 * Renders a listed, empty column changed by the given state, and returns all its text run
 * together.
 */
function column(state: Partial<FolderColumnState>) {
  const nothing = () => {};
  const handlers = { onSelect: nothing, onFocusRow: nothing, onKey: nothing, onRetry: nothing, onReveal: nothing };
  const whole: FolderColumnState = { dir: '/p', status: 'ok', entries: [], truncated: false, hidden: 0, ...state };
  const places = { index: 0, selectedPath: undefined, focusedPath: undefined, isCurrent: false };
  render(
    <FolderColumn
      {...places}
      {...handlers}
      column={whole}
      locked={new Set()}
      onOpenTerminal={nothing}
      registerRow={nothing}
    />,
  );
  return screen.getByTestId('folder-column').textContent;
}

test('rows tell the size of large files, and one of them takes the focus', () => {
  const [, large] = [file(), file({ path: '/p/b', name: 'b', size: 2_000_001 })];
  // Only b is over the limit, by one byte, so only its name is followed by a size.
  assert.equal(column({ entries: [file(), large] }), 'a.pdfb1.9 MB');
  // Nothing is focused or chosen, so the tab stop falls to the first row.
  assert.deepEqual(
    screen.getAllByRole('treeitem').map(({ tabIndex }) => tabIndex),
    [0, -1],
  );
});

for (const [name, state, text] of [
  ['a folder with protected entries alone', { hidden: 3 }, /^Empty folder.*not shown: 3Open terminal here$/],
  ['a folder without permission', { status: 'error', error: 'permission-denied' }, /^No permission.*managerTry again$/],
  ['a folder that is gone', { status: 'error', error: 'not-found' }, /no longer there\.Try again$/],
  ['a folder that failed', { status: 'error', error: 'odd' }, /could not be read\.Try againShow in file manager$/],
] as const) {
  test(`${name} says so and offers a way on`, () => assert.match(column(state), text));
}

test('a file is opened by the user alone, and a refusal says why', async () => {
  const { workspace } = CHANNELS;
  const host = installFakeHost({ [workspace.openPath]: () => ({ ok: false, error: 'executable' }) });
  render(<FileInfoCard projectRoot="/p" entry={file()} reason="too-large" />);
  assert.match(screen.getByTestId('file-info').textContent, /Location.*docs\/a\.pdf/);
  // The async act waits for the host's answer to be rendered; the error text is not there before.
  await act(async () => fireEvent.click(screen.getByTestId('folder-open-external')));
  assert.match(screen.getByTestId('folder-open-external-error').textContent, /run as a program/);
  const [[request]] = host.argsOf(workspace.openPath) as [[{ projectRoot: string; path: string }]];
  assert.deepEqual([request.projectRoot, request.path], ['/p', '/p/docs/a.pdf']);
});
