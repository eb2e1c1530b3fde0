/*
 * Renders whole tool rows and review cards and checks what a user would see and what the host is
 * asked for. A fake host answers the channels a test names and records their arguments; `toolOf`,
 * `page` and `reviewOf` build entries in which a test states just the fields it cares about.
 * Several tests render again with a changed `tool` in the same tree, because the row remembers its
 * open state and the status it saw last.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import { installFakeHost } from '../../../../../../test/fake-host.ts';
import { CHANNELS } from '../../../../../contract/app-contract.ts';
import type { PermissionReviewEntry, ToolRow as Tool } from '../../../../../shared/transcript-entries.ts';
import { WindowServicesContext } from '../../../shell/window-services.ts';
import { PermissionReviewStatusCard } from './permission-review-card.tsx';
import { ToolRow } from './tool-row.tsx';

afterEach(() => {
  cleanup();
  mock.restoreAll();
});

const toolOf = (more: Partial<Tool>): Tool => ({
  toolUseId: 'u',
  name: 'bash',
  displayOrder: 0,
  status: 'done',
  ...more,
});
/**
 * The row gets the result of `render_html` as JSON text, not as an object, so the helper builds it
 * that way.
 */
const page = (html: string) =>
  JSON.stringify({ kind: 'qor.render_html', title: 'Chart', height: 300, html, warnings: ['removed <iframe>'] });

test('a page that the agent made opens once, when its call ends on screen, and never from history', async () => {
  const host = installFakeHost({ [CHANNELS.window.openHtmlPreview]: () => ({ ok: true, windowId: 1 }) });
  // The `onclick` makes this a page that needs scripts, which the request below has to report.
  const made = toolOf({ toolUseId: 'html-1', name: 'render_html', result: page('<p onclick=x>') });
  const { rerender } = render(<ToolRow tool={{ ...made, status: 'running', result: undefined }} />);
  // The same mounted row goes from running to done, which is the path that opens the window by
  // itself.
  rerender(<ToolRow tool={made} />);
  await screen.findByText('Open again');
  // A new object with the same id and status is no second ending.
  rerender(<ToolRow tool={{ ...made }} />);
  // Mounting afresh with a finished call stands for reading history: the new row did not see it
  // run.
  cleanup();
  render(<ToolRow tool={made} />);
  render(<ToolRow tool={toolOf({ toolUseId: 'html-2', name: 'render_html', result: page('<style>p{}</style>') })} />);
  const requests = host.argsOf(CHANNELS.window.openHtmlPreview) as [Record<string, unknown>][];
  assert.equal(requests.length, 1);
  const { title, height, allowScripts, requiresScripts } = requests[0]![0];
  assert.deepEqual([title, height, allowScripts, requiresScripts], ['Chart', 440, false, true]);
  // `getByText` throws on two matches, so of the two pages now on screen exactly one carries this
  // note.
  assert.ok(screen.getByText(/no scripts/));
});

test('a shortened result is fetched once, and a lost one says so', async () => {
  const content = Array.from({ length: 1_200 }, (_, line) => `line ${line}`).join('\n');
  // The first request gets the content and the next one null, so the second half of the test meets
  // a result that is gone.
  const answers: ({ content: string } | null)[] = [{ content }, null];
  const host = installFakeHost({ [CHANNELS.chat.getVerbatimToolResult]: () => answers.shift() ?? null });
  const path = 'a'.repeat(60);
  const stub =
    '[tool_result truncated by host: tool=read_file, toolUseId="u", originalLines=9, originalBytes=20480. x]';
  const tool = toolOf({ name: 'read_file', input: { path }, result: stub });
  const { container } = render(<ToolRow tool={tool} sessionId="s" />);
  assert.ok(screen.getByText(`Read file (path=${'a'.repeat(40)}…)`));
  assert.ok(screen.getByText('· 20.0 KB'));
  fireEvent.click(screen.getByRole('button'));
  await screen.findByText('· 1200 lines');
  // 1,200 lines of content give 1,001 list items, so what is drawn has a limit although the count
  // beside it tells the full number.
  assert.equal(container.querySelectorAll('li').length, 1_001);
  fireEvent.click(screen.getByRole('button'));
  fireEvent.click(screen.getByRole('button'));
  // Closed and opened again, the row keeps what it fetched: one request in all.
  assert.deepEqual(host.argsOf(CHANNELS.chat.getVerbatimToolResult), [[{ sessionId: 's', toolUseId: 'u' }, 'main']]);

  cleanup();
  render(<ToolRow tool={tool} sessionId="s" />);
  fireEvent.click(screen.getByRole('button'));
  await screen.findByText('· original no longer kept');
});

test('a running call shows its last lines and its time; its details open by a click anywhere on the row', () => {
  // `Date` has to be mocked along with the interval, since the clock reads `Date.now()` at each
  // tick. Started at 8,000 and now at 10,000 gives 2.0s.
  mock.timers.enable({ apis: ['setInterval', 'Date'], now: 10_000 });
  const running = toolOf({
    status: 'running',
    startedAt: 8_000,
    liveOutput: 'one\ntwo',
    input: { command: 'make all' },
  });
  const { rerender } = render(<ToolRow tool={running} sandbox="unconfined" />);
  assert.equal(screen.getByTestId('tool-live-output').children.length, 2);
  assert.equal(screen.getByTestId('tool-duration-running').textContent, '⏱ 2.0s');
  // This is two ticks of 200 ms; `act` lets React render them before the text is read.
  act(() => mock.timers.tick(400));
  assert.equal(screen.getByTestId('tool-duration-running').textContent, '⏱ 2.4s');
  assert.equal(screen.getByTestId('tool-sandbox').dataset['sandboxMode'], 'unconfined');

  // The click lands on the title inside the button and bubbles to the header, which holds the
  // handler. The details then stay open while the call turns from running to failed.
  fireEvent.click(screen.getByText('Run command'));
  rerender(<ToolRow tool={toolOf({ status: 'error', result: 'it broke', input: { command: 'make all' } })} />);
  assert.equal(screen.queryByTestId('tool-live-output'), null);
  assert.equal(screen.getByTestId('tool-status').textContent, 'Failed');
  assert.deepEqual(
    screen.getAllByTestId('tool-payload').map((box) => box.textContent),
    ['{\n  "command": "make all"\n}', 'it broke'],
  );
  fireEvent.click(screen.getByTestId('tool-row-header'));
  assert.equal(screen.queryByTestId('tool-payload'), null);
});

test('a linked document opens in a pane, and only when its address is that of a file', async () => {
  const opened: unknown[][] = [];
  const documentOpen = { dispatch: async (...args: unknown[]) => opened.push(args) > 0 };
  const result = (more: object) =>
    JSON.stringify({ ok: true, mode: 'link', opened: false, path: '/w/a.pdf', fileLink: 'file:///w/a.pdf', ...more });
  const row = (text: string) => (
    <WindowServicesContext value={{ documentOpen }}>
      <ToolRow tool={toolOf({ name: 'open_document', result: text })} sessionId="s" />
    </WindowServicesContext>
  );
  const { rerender } = render(row(result({})));
  const link = screen.getByTestId('document-tool-link');
  // `fireEvent` returns false when a handler prevented the default, so neither a plain nor a
  // middle click lets the link navigate by itself.
  assert.equal(fireEvent.click(link), false);
  assert.equal(fireEvent(link, new MouseEvent('auxclick', { button: 1, bubbles: true, cancelable: true })), false);
  assert.deepEqual(
    opened.map((args) => args.slice(0, 2)),
    [
      ['/w/a.pdf', 's'],
      ['/w/a.pdf', 's'],
    ],
  );
  // One field at a time is spoiled in an otherwise good result, so each of these checks has to
  // turn the link away alone.
  for (const wrong of [{ opened: true }, { fileLink: 'https://example.com/' }, { path: '' }, { ok: false }]) {
    rerender(row(result(wrong)));
    assert.equal(screen.queryByTestId('document-tool-link'), null);
  }
});

test('a written file shows what changed in it, from the texts that the host kept', async () => {
  installFakeHost({ [CHANNELS.chat.getWriteDiff]: () => ({ before: 'a\nb\nc', after: 'a\nB\nc' }) });
  // `truncated` makes the diff card take the place of the row, hence no header at the end.
  const result = JSON.stringify({ path: 'a.ts', bytes: 5, truncated: true, hasSidecar: true });
  const { container } = render(
    <ToolRow tool={toolOf({ name: 'write_file', input: { path: 'a.ts' }, result })} sessionId="s" />,
  );
  await screen.findByLabelText('Lines added: 1');
  assert.deepEqual(
    [...container.querySelectorAll('[data-diff-kind]')].map((line) => line.textContent),
    ['2−b', '3+B'],
  );
  assert.equal(screen.queryByTestId('tool-row-header'), null);
});

/**
 * The base has no `verdictLevel`, which is what the first case below relies on.
 */
const reviewOf = (more: object): PermissionReviewEntry => ({
  ...{ kind: 'permission_review', toolName: 'bash', groupId: 'g', toolUseId: 'u', displayOrder: 0, createdAt: 1 },
  status: 'needs_approval',
  ...more,
});

for (const [entry, text] of [
  [{}, 'Approval needed · reviewed'],
  [{ verdictLevel: 'high' }, 'Approval needed · high risk'],
  [{ status: 'auto_approved', verdictLevel: 'low' }, 'Approved automatically'],
  [{ status: 'failed' }, 'Review failed'],
] as const) {
  test(`a permission review reads "${text}"`, () => {
    render(<PermissionReviewStatusCard entry={reviewOf(entry)} />);
    assert.ok(screen.getByText(text));
  });
}

test('only a purpose that the reviewer was sure of is shown', () => {
  const purpose = (confidence: string) => ({ approvalPurpose: { confidence, text: 'to test' } });
  const { rerender } = render(<PermissionReviewStatusCard entry={reviewOf(purpose('sufficient'))} />);
  assert.ok(screen.getByText('Purpose: to test'));
  // The text is the same as before; the confidence alone decides.
  rerender(<PermissionReviewStatusCard entry={reviewOf(purpose('weak'))} />);
  assert.equal(screen.queryByText(/to test/), null);
});
