/*
 * Renders the smaller views and hooks of the side panel against a fake host, whose handlers answer
 * the calls that the components make through the API. The tests cover stored sizes, the search
 * among tool results, late answers for long texts, the order of visited pages and the agent mark.
 * Handlers that read a variable or hold back a promise let a test choose when a call fails or
 * finishes. The host is installed before requireQorApi is called, and async act lets the pending
 * answers settle before the assertions.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { installFakeHost } from '../../../../test/fake-host.ts';
import { DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { requireQorApi } from '../qor-api.ts';
import { AgentStatusMark } from './frame/agent-status-mark.tsx';
import { usePersistedPanelWidth } from './frame/use-persisted-panel-width.ts';
import { usePersistedSplitPercent } from './frame/use-persisted-split-percent.ts';
import { VerticalSplitView } from './frame/vertical-split-view.tsx';
import type { PreviewTarget } from './previews/preview-target.ts';
import { PreviewTargetsPanel } from './previews/preview-targets-panel.tsx';
import { VisitedPagesPanel } from './previews/visited-pages-panel.tsx';
import { TextTargetPreview } from './previews/text-target-preview.tsx';

// Testing Library cleans up by itself only where afterEach is a global. Here it is imported, so
// without this line the elements of one test would still be found by the next.
afterEach(cleanup);

/**
 * Only the system section is merged key by key; the other settings keep their defaults.
 */
const settingsWith = (system: object) => ({ ...DEFAULT_SETTINGS, system: { ...DEFAULT_SETTINGS.system, ...system } });

test('a width is stored once, and again only when that failed', async () => {
  // The update handler calls this variable anew each time, so the test can switch between failure
  // and success without another host.
  let answer: () => any = () => DEFAULT_SETTINGS;
  const host = installFakeHost({
    'qor:settings:get': () => settingsWith({ sidePanelWidth: 600 }),
    'qor:settings:update': () => answer(),
  });
  // The component below writes the hook's result here on each render, so commit calls the function
  // of the latest render and not one from an earlier width.
  let panel!: ReturnType<typeof usePersistedPanelWidth>;
  const api = requireQorApi();
  const clamp = (width: number) => Math.min(900, width);
  function Panel() {
    panel = usePersistedPanelWidth(api, {
      ...{ defaultWidth: 464, settingsKey: 'sidePanelWidth', clamp, commitUpdatesState: true },
    });
    return panel.width;
  }
  const { container } = render(<Panel />);
  await waitFor(() => assert.equal(container.textContent, '600'));
  const commit = (width: number) => act(async () => panel.commitWidth(width));
  const stored = () =>
    host.argsOf('qor:settings:update').map(([patch]) => (patch as typeof DEFAULT_SETTINGS).system.sidePanelWidth);
  await commit(600);
  assert.deepEqual(stored(), []);
  answer = () => ({ ok: false, error: 'settings-write-failed' });
  // The width is clamped first, so 1000 is sent as 900. The failed write does not take the view
  // back to 600.
  await commit(1_000);
  assert.equal(container.textContent, '900');
  await commit(900);
  answer = () => DEFAULT_SETTINGS;
  await commit(900);
  await commit(900);
  // The first 900 is the clamped 1000, which failed. The second fails too, the third succeeds, and
  // the fourth commit sends nothing because 900 is now stored. The opening commit of 600 matched
  // the loaded value and sent nothing either.
  assert.deepEqual(stored(), [900, 900, 900]);
});

test('the border between two views moves by key and stays in its range', async () => {
  const host = installFakeHost({
    'qor:settings:get': () => settingsWith({ sidePanelSplitPreviewPercent: 90 }),
    'qor:settings:update': () => DEFAULT_SETTINGS,
  });
  const api = requireQorApi();
  function Views() {
    const split = usePersistedSplitPercent(api, 'sidePanelSplitPreviewPercent');
    return (
      <VerticalSplitView
        topPercent={split.topPercent}
        onDragChange={split.setTopPercent}
        onCommit={split.commitTopPercent}
        {...{ top: 'a', bottom: 'b', ariaLabel: 'border', testId: 'views', separatorTestId: 'border' }}
      />
    );
  }
  render(<Views />);
  const border = screen.getByRole('separator', { name: 'border' });
  // The stored 90 lies beyond the upper limit and is shown as 78.
  await waitFor(() => assert.equal(border.getAttribute('aria-valuenow'), '78'));
  const at = ['ArrowDown', 'ArrowUp', 'Home', 'ArrowUp', 'End'].map((key) => {
    fireEvent.keyDown(border, { key });
    return border.getAttribute('aria-valuenow');
  });
  // An arrow moves the border by 5, as from 78 to 73, while Home and End jump to the limits 22 and
  // 78. ArrowDown at 78 and ArrowUp at 22 change nothing, so five presses lead to three writes.
  assert.deepEqual(at, ['78', '73', '22', '22', '78']);
  assert.equal(host.argsOf('qor:settings:update').length, 3, 'what is stored already is not written');
});

/**
 * Each result is marked as a stub, with its id serving as the tool use id too, so the fake host
 * can tell the requests apart.
 */
const result = (id: string, raw: string, createdOrder = 0): PreviewTarget => ({
  ...{ id, kind: 'tool-result', title: `title ${id}`, sourceLabel: id, createdOrder, raw },
  ...{ isStub: true, toolUseId: id },
});

test('a search that leaves out the selected result selects the first that fits, and keeps it', () => {
  installFakeHost({ 'qor:chat:get-verbatim-tool-result': () => null });
  const targets = [result('one', 'first'), result('two', 'second'), result('three', 'third')];
  const api = requireQorApi();
  let selected: string | undefined;
  // The selection is a plain variable that onSelect sets, not React state. A new choice reaches
  // the panel only when the view is rendered again, which search does after each change.
  const view = () => (
    <PreviewTargetsPanel {...{ api, targets }} sessionId="s" selectedId={selected} onSelect={(id) => (selected = id)} />
  );
  const { rerender } = render(view());
  assert.equal(selected, 'one');
  const search = (text: string) => {
    fireEvent.change(screen.getByTestId('chat-preview-search'), { target: { value: text } });
    rerender(view());
  };
  // The leading space and the capitals must not matter: this still finds the result three. The old
  // selection, one, does not fit, so the first row that does is selected.
  search(' THREE');
  assert.equal(selected, 'three');
  // With the search cleared, one is first again, but three still fits and therefore stays
  // selected.
  search('');
  assert.equal(selected, 'three');
  search('nothing');
  assert.equal(screen.queryAllByTestId('chat-preview-target-row').length, 0);
});

test('the whole text takes the place of its stub; one that comes late is not shown for another result', async () => {
  // Holds the resolver of each request by tool use id, so the test decides the order of the
  // answers. A later request for the same id replaces the earlier resolver.
  const answers = new Map<string, (answer: { content: string } | null) => void>();
  installFakeHost({
    'qor:chat:get-verbatim-tool-result': ({ toolUseId }) =>
      new Promise((resolve) => void answers.set(toolUseId, resolve)),
  });
  const api = requireQorApi();
  const view = (target: PreviewTarget) => <TextTargetPreview {...{ api, target }} sessionId="s" />;
  const [first, second] = [result('a', 'stub a'), result('b', 'stub b')];
  const { rerender } = render(view(first));
  const shown = () => screen.getByTestId('preview-code').textContent;
  rerender(view(second));
  // The answer for a arrives while b is on screen. The stub of b must stay, and so must its status
  // element, since b has no answer yet.
  await act(async () => answers.get('a')!({ content: 'whole a' }));
  assert.match(shown()!, /stub b/);
  assert.equal(screen.getAllByRole('status').length, 1);
  // A null answer means there is no whole text to show: the stub remains and the status element
  // goes away.
  await act(async () => answers.get('b')!(null));
  assert.match(shown()!, /stub b/);
  assert.equal(screen.queryByRole('status'), null);
  rerender(view(first));
  await act(async () => answers.get('a')!({ content: 'whole a' }));
  assert.match(shown()!, /whole a/);
});

test('the pages that were visited last come first', () => {
  installFakeHost();
  const page = (createdOrder: number) =>
    ({ id: `${createdOrder}`, kind: 'url', title: `p${createdOrder}`, sourceLabel: 'web', createdOrder }) as const;
  // The orders are given as 1, 5, 3, so neither the given order nor its reverse would pass; the
  // rows must be sorted to 5, 3, 1.
  const targets = [1, 5, 3].map((order) => ({
    ...page(order),
    url: `https://a.org/${order}`,
    origin: 'address' as const,
  }));
  render(<VisitedPagesPanel api={requireQorApi()} targets={targets} onOpen={() => {}} />);
  const rows = screen.getAllByTestId('chat-side-panel-browser-row').map(({ textContent }) => textContent);
  // A row's text is its title followed directly by its source label, hence p5web.
  assert.deepEqual(rows, ['p5web', 'p3web', 'p1web']);
});

test('the mark of an agent says what it is about', () => {
  render(<AgentStatusMark mark="icon" working badge="error" testId="mark" />);
  const { title, dataset } = screen.getByTestId('mark');
  assert.deepEqual([title, dataset.agentStatus, dataset.agentBadge], ['Working, Error', 'working', 'error']);
  assert.ok(screen.getByTestId('mark-badge'));
});
