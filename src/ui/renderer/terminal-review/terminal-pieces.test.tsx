/*
 * Checks the small parts of the terminal review one by one: the fenced attachment text, column
 * counting, the three forms of a warning, the tab badge and the placing of notes on rows. The
 * components are rendered and clicked through the testing library, the badge with a real
 * TerminalFileReviews behind it. The anchors run against a hand-made terminal that offers just the
 * members they use.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { t } from '../../../i18n/runtime.ts';
import { WindowServicesContext } from '../shell/window-services.ts';
import { TerminalBlockAnchors } from './terminal-block-anchors.ts';
import { formatTerminalBlockAttachment } from './terminal-block-attachment.ts';
import { TerminalFileReviews } from './terminal-file-reviews.ts';
import { TerminalReviewBadge } from './terminal-review-badge.tsx';
import { textColumns } from './text-columns.ts';
import { WarningLine } from './warning-line.tsx';

afterEach(cleanup);

/**
 * The run lasts 2540 - 1000 = 1540 ms, which is rounded to tenths and reads as 1.5 s.
 */
const block = { id: 7, cwd: null, status: 'done', exitCode: 2, startedAt: 1000, endedAt: 2540 } as const;

// The longest run of marks in the second output is five, so its fence needs six; three is the
// least.
for (const [name, output, fence] of [
  ['without marks', 'plain', '```'],
  ['with a fence of its own', 'a `````b````` c', '``````'],
] as const) {
  test(`the output of a command is fenced: ${name}`, () => {
    const text = formatTerminalBlockAttachment({ ...block, output }, { label: 'Terminal 1', id: 't1' }, t);
    assert.equal(
      text,
      `From Terminal 1 · t1 · #7 (exit code 2, 1.5 s, in an unknown folder)\n${fence}console\n${output}\n${fence}`,
    );
  });
}

test('letters of two columns count twice, marks on a letter not at all', () => {
  // The two Hangul letters take two columns each; the accent is a character of its own that adds
  // nothing to its e.
  assert.deepEqual(['abc', '파일', 'e\u0301', '⚠'].map(textColumns), [3, 4, 1, 1]);
});

// The full text '# ⚠ ran a.ts' takes 12 columns and the action ' [see]' 6 more. So 12 is just
// enough without an action and 11 is not; with one, 7 holds the sign and the action, while 6
// leaves the sign alone, which then is the button.
for (const [columns, actionable, form, buttons] of [
  [30, true, 'full', '[see]'],
  [12, false, 'full', ''],
  [11, false, 'compact', ''],
  [7, true, 'compact', '[see]'],
  [6, true, 'glyph', '⚠'],
  [0, false, 'glyph', ''],
] as const) {
  test(`a warning in ${columns} columns is ${form}${actionable ? ' and leads on' : ''}`, () => {
    const [sentence, viewLabel] = ['ran a.ts', 'see'];
    let views = 0;
    render(
      <WarningLine
        {...{ columns, actionable, sentence, viewLabel }}
        names={['a.ts']}
        command="node a.ts"
        onView={() => (views += 1)}
      />,
    );
    const line = screen.getByTestId('terminal-file-warning');
    assert.deepEqual([line.dataset.form, line.title], [form, 'ran a.ts\n$ node a.ts\na.ts']);
    const found = screen.queryAllByRole('button');
    assert.equal(found.map(({ textContent }) => textContent).join(), buttons);
    found[0]?.click();
    assert.equal(views, actionable ? 1 : 0);
  });
}

test('a badge counts files and failures, and opens the changes without its tab', () => {
  const reviews = new TerminalFileReviews();
  const steps: string[] = [];
  const services = { terminalFileReviews: reviews };
  render(
    <WindowServicesContext value={services}>
      <div role="presentation" onClick={() => steps.push('tab')}>
        <TerminalReviewBadge tabId="t1" onOpen={() => steps.push('open')} />
      </div>
    </WindowServicesContext>,
  );
  // With no entry for the tab the badge draws nothing.
  assert.equal(screen.queryByRole('button'), null);
  const files = ['/a', '/b'].map((path) => ({ path, sessionIds: [], lastUsed: null }));
  const snapshot = { cwd: '/', latestBlockId: null, files, warnings: [] };
  act(() => reviews.update('t1', { snapshot, refreshFailed: true }));
  const button = screen.getByRole('button', { name: 'Agent files used: 2 !' });
  fireEvent.click(button);
  // The click did not reach the surrounding tab, and the request names no file: strict comparison
  // would also notice a path key set to undefined.
  assert.deepEqual([steps, reviews.get('t1')?.reveal], [['open'], { token: 1 }]);
});

test('a note finds its place behind the text of its row, while that has room', () => {
  // The rows end at columns 10, 37 and 0 of 40. With a gap of two, that leaves 28, 1 and 38; a
  // single column is too few, so the second command gets no slot. The fourth was never noted.
  const lines = ['$ npm test', 'x'.repeat(37), ''];
  const disposals: (() => void)[] = [];
  const terminal = {
    cols: 40,
    options: { fontSize: 12 },
    buffer: {
      active: {
        getLine: (row: number) => ({
          getCell: (column: number) => ({ getChars: () => lines[row]![column] ?? '', getWidth: () => 1 }),
        }),
      },
    },
    // The number of handlers registered so far serves as the row, so commands 1, 2 and 3 land on
    // rows 0, 1 and 2.
    registerMarker: () => ({
      line: disposals.length,
      isDisposed: false,
      onDispose: (gone: () => void) => disposals.push(gone),
    }),
    registerDecoration: () => ({ onRender: () => {}, onDispose: () => {}, dispose: () => {} }),
  };
  const anchors = new TerminalBlockAnchors(terminal as never);
  for (const block of [1, 1, 2, 3]) anchors.noteCommandStart(block);
  assert.equal(anchors.version, 3, 'a command is noted once');
  assert.deepEqual(
    [1, 2, 3, 4].map((id) => anchors.attach(id)?.columns),
    [28, undefined, 38, undefined],
  );
  // Asking again must give the very same slot object, not an equal one.
  assert.equal(anchors.attach(1), anchors.attach(1));
});
