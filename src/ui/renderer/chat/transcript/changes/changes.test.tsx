/*
 * Checks how file changes are drawn: hunks in pages, a summary of the latest turn and the diff of
 * a single edit. The fixtures are larger than what each view shows at first, so the tests can see
 * where the cut falls. Clicks then page, unfold or fold the view, or report a reference or a path
 * through a callback.
 */
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { TurnReviewFile } from '../../../../../contract/types/chat.ts';
import { FileEditDiff } from './file-edit-diff.tsx';
import { LatestTurnSummary } from './latest-turn-summary.tsx';
import { TurnChangeDetail } from './turn-change-detail.tsx';
import { buildTurnChanges } from './turn-changes.ts';

afterEach(cleanup);

const hunkOf = (n: number) => ({
  ...{ id: `h${n}`, oldText: 'a', newText: 'b\nc', oldStartLine: n, newStartLine: n, startLine: n, endLine: n + 1 },
});
/**
 * Twelve hunks at five to a page make pages of 5, 5 and 2, so the last page is a partial one.
 */
const file: TurnReviewFile = {
  ...{ path: 'src/a.ts', bytes: 1, lineCount: 1, added: 2, removed: 1, operation: 'modify', countsKnown: true },
  referenceable: true,
  hunks: Array.from({ length: 12 }, (_, index) => hunkOf(index + 1)),
};

test('hunks come in pages, and a click on one points a message at its lines', () => {
  const references: unknown[] = [];
  const view = (shown: TurnReviewFile) => (
    <TurnChangeDetail file={shown} turnId="t" onReference={(reference) => references.push(reference)} />
  );
  const { rerender, container } = render(view(file));
  const numbers = () =>
    [...container.querySelectorAll('[data-hunk-id]')].map((hunk) => hunk.getAttribute('data-hunk-id'));
  assert.deepEqual(numbers(), ['h1', 'h2', 'h3', 'h4', 'h5']);
  fireEvent.click(screen.getByText('Next hunks'));
  fireEvent.click(screen.getByText('Next hunks'));
  assert.deepEqual(numbers(), ['h11', 'h12']);
  assert.ok(screen.getByText('Hunks 11–12 of 12'));
  fireEvent.click(screen.getByLabelText('Reference hunk 12 in src/a.ts, lines 12–13'));
  assert.deepEqual(references, [{ path: 'src/a.ts', startLine: 12, endLine: 13, turnId: 't', hunkId: 'h12' }]);

  // A different path must bring back the first page, although the component stays mounted on its
  // third. With `referenceable` off, the hunks are still listed but can't be clicked.
  rerender(view({ ...file, path: 'src/b.ts', referenceable: false }));
  assert.deepEqual(numbers(), ['h1', 'h2', 'h3', 'h4', 'h5']);
  assert.ok(container.querySelector<HTMLButtonElement>('[data-hunk-id]')!.disabled);
});

test('the latest turn lists five files, and says how many more there are', () => {
  const revealed: string[] = [];
  // Only the first file has unknown counts, which is why the dashes are looked for in the first
  // row.
  const files = Array.from({ length: 7 }, (_, at) => ({ ...file, path: `f${at}.ts`, countsKnown: at > 0 }));
  const changes = buildTurnChanges({
    files: [],
    targets: [],
    review: { sessionId: 's', turnId: 't', workspaceRoot: '/w', files },
  });
  render(<LatestTurnSummary changes={changes} onReveal={(path) => revealed.push(path)} />);
  const rows = screen.getAllByTestId('latest-turn-summary-file');
  assert.equal(rows.length, 5);
  assert.ok(within(rows[0]!).getAllByText('—'));
  assert.ok(screen.getByText('2 more'));
  fireEvent.click(rows[1]!);
  // The callback gets the path joined to the workspace root, not the relative `f1.ts` of the
  // review.
  assert.deepEqual(revealed, ['/w/f1.ts']);
});

test('a long edit starts cut, and its header folds it', () => {
  // The 100 new lines and the one old line make 101 diff lines, of which 60 are drawn before the
  // rest is asked for.
  const newText = Array.from({ length: 100 }, (_, line) => `line ${line}`).join('\n');
  const { container } = render(
    <FileEditDiff data={{ path: 'a.ts', tool: 'edit_file', hunks: [{ oldText: 'old', newText }] }} />,
  );
  const lines = () => container.querySelectorAll('[data-diff-kind]').length;
  assert.equal(lines(), 60);
  fireEvent.click(screen.getByText('Show all 101 lines'));
  assert.equal(lines(), 101);
  // Found by its expanded state rather than by its text; folding removes the lines from the
  // document instead of hiding them.
  fireEvent.click(screen.getByRole('button', { expanded: true }));
  assert.equal(lines(), 0);
});
