import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, mock, test } from 'node:test';
import type { BrowserCaptureClip } from '../../../../shared/browser-capture.ts';
import type { BrowserWorkspaceTab } from '../../../../shared/browser-workspace.ts';
import type { WindowServices } from '../../shell/window-services.ts';
import { WindowServicesContext } from '../../shell/window-services.ts';
import { AgentControlBadge } from '../control/agent-control.tsx';
import { AreaCaptureOverlay } from '../control/area-capture-overlay.tsx';
import { BrowserObservationHistory } from '../observation/browser-observation-history.ts';
import { BrowserTabHosts } from '../tabs/browser-tab-hosts.ts';
import { BrowserTabRegistry } from '../tabs/browser-tab-registry.ts';
import { isFaviconSource } from './favicon-image.tsx';
import { WebPanel } from './web-panel.tsx';

afterEach(() => {
  // Testing Library cleans up by itself only where afterEach is a global; here it is imported, so
  // without this line the panels of earlier tests would stay in the document and getByTestId would
  // find several.
  cleanup();
  mock.restoreAll();
});

function openPanel() {
  const browserTabs = new BrowserTabRegistry();
  const stop = mock.fn(async () => ({ ok: true }));
  const api = { browserTabs: { stop }, browserWorkspace: {} } as never;
  const services: Partial<WindowServices> = {
    browserTabs,
    browserTabHosts: new BrowserTabHosts({} as never, browserTabs),
    browserObservations: new BrowserObservationHistory(async () => ({ ok: true })),
    composers: new Map(),
    paneLayout: {} as never,
  };
  // Collects what onNavigate was given. Nothing feeds it back into navigation, so a test decides
  // when the page arrives, if at all.
  const visited: string[] = [];
  const panelAt = (url?: string) => (
    <WindowServicesContext value={services}>
      <WebPanel
        api={api}
        surface={{ tabId: 'browser:1', url: null }}
        location="side-panel"
        attended
        guest={undefined}
        navigation={{ ...(url && { url }), canGoBack: false, canGoForward: false, loading: false }}
        onNavigate={(next) => visited.push(next)}
      />
    </WindowServicesContext>
  );
  const { rerender } = render(panelAt());
  // A rerender keeps the mounted panel and its draft, as a change of address in the running app
  // does; a second render would start with an empty field.
  return { stop, visited, leadTo: (url: string) => rerender(panelAt(url)) };
}

test('an address that is none leads nowhere and says so until it is changed', async () => {
  const user = userEvent.setup();
  const { stop, visited } = openPanel();
  assert.ok(screen.getByTestId('web-panel-empty'));
  // Without a guest and an address there is nothing to go back to, to reload or to open elsewhere.
  for (const id of ['web-panel-back', 'web-panel-reload', 'web-panel-open-external'])
    assert.ok((screen.getByTestId(id) as HTMLButtonElement).disabled, id);
  assert.equal(document.activeElement, screen.getByTestId('web-panel-address'));
  // One word without a dot is refused. The field keeps the focus, so the keys below go on from
  // "weather" and end at "weather.example".
  await user.keyboard('weather{Enter}');
  assert.ok(screen.getByTestId('web-panel-address-error'));
  await user.keyboard('.');
  assert.equal(screen.queryByTestId('web-panel-address-error'), null);
  await user.keyboard('example{Enter}');
  assert.deepEqual(visited, ['https://weather.example/']);
  assert.deepEqual(stop.mock.calls[0]?.arguments, ['browser:1'], 'an agent stops first');
});

test('a page that goes on changing its address leaves the user to type another one', async () => {
  const user = userEvent.setup();
  const { visited, leadTo } = openPanel();
  const field = screen.getByTestId('web-panel-address') as HTMLInputElement;
  // The field has the focus and no draft, so the new address is selected and the first key
  // replaces it whole.
  leadTo('https://a.example/#1');
  await user.keyboard('b.exa');
  // The page moves in the middle of the word; the five letters typed so far have to survive it.
  leadTo('https://a.example/#2');
  await user.keyboard('mple');
  assert.equal(field.value, 'b.example');
  await user.keyboard('{Enter}');
  assert.deepEqual(visited, ['https://b.example/']);
  // Enter has left the field, so its text gives way once the address changes.
  leadTo('https://b.example/');
  assert.deepEqual([field.value, document.activeElement === field], ['https://b.example/', false]);
});

test('an agent is stopped once, however often the button is pressed, and a failure is told', async () => {
  const answer = Promise.withResolvers<{ ok: false; error: string }>();
  const onPause = mock.fn(() => answer.promise);
  render(<AgentControlBadge mode="agent-active" onPause={onPause} onResume={onPause} />);
  const button = screen.getByTestId('agent-browser-control-stop');
  fireEvent.click(button);
  // The first answer is still pending, so this press must not ask again.
  fireEvent.click(button);
  assert.equal(onPause.mock.callCount(), 1);
  // Settled inside act, so that the alert is rendered before it is looked for.
  await act(async () => answer.resolve({ ok: false, error: 'bad-request' }));
  assert.ok(screen.getByRole('alert'));
  assert.equal((button as HTMLButtonElement).disabled, false);
});

test('an area is selected in the sizes of the page, and not over a page that has moved', () => {
  const bounds = { x: 10, y: 10, width: 500, height: 400 };
  const tab: BrowserWorkspaceTab = {
    tabId: 'a',
    documentGeneration: 1,
    url: 'about:blank',
    title: '',
    zoomFactor: 1.25,
  };
  const clips: BrowserCaptureClip[] = [];
  const onCancel = mock.fn();
  // Read by measure at the time of the call, so a later assignment moves the page under the open
  // overlay.
  let measured = bounds;
  render(
    <AreaCaptureOverlay
      selection={{ tab, bounds, focusOwner: document.activeElement }}
      measure={() => measured}
      onCancel={onCancel}
      onSelect={(clip) => clips.push(clip)}
    />,
  );
  const overlay = screen.getByTestId('browser-capture-overlay');
  // Replaced by an empty function, as the drawing needs no real capture of the pointer.
  overlay.setPointerCapture = () => {};
  const draw = (from: [number, number], to: [number, number]) => {
    const at = ([clientX, clientY]: [number, number]) => ({ clientX, clientY, button: 0 });
    fireEvent.pointerDown(overlay, at(from));
    fireEvent.pointerUp(overlay, at(to));
  };
  // A press without a movement has no area: it gives no clip and does not cancel either.
  draw([60, 35], [60, 35]);
  // Drawn from the lower right to the upper left. Less the bounds and divided by the zoom of 1.25:
  // x (60 - 10) / 1.25 = 40, y (35 - 10) / 1.25 = 20, width 250 / 1.25 = 200, height 125 / 1.25 =
  // 100.
  draw([310, 160], [60, 35]);
  assert.deepEqual(clips, [{ x: 40, y: 20, width: 200, height: 100 }]);
  assert.equal(onCancel.mock.callCount(), 0);
  // One pixel is enough: the next drawing cancels instead of giving a second clip.
  measured = { ...bounds, x: 11 };
  draw([60, 35], [310, 160]);
  assert.deepEqual([clips.length, onCancel.mock.callCount()], [1, 1]);
});

// Images in data URLs and paths of the app itself are taken. Two leading slashes name another
// host, and a trailing blank spoils an otherwise good path.
for (const [source, isTaken] of [
  ['data:image/png;base64,AA', true],
  ['/icons/globe.svg', true],
  ['https://a.example/favicon.ico', false],
  ['//a.example/favicon.ico', false],
  ['javascript:alert(1)', false],
  ['data:text/html,a', false],
  ['/icon.svg ', false],
  ['', false],
] as const) {
  test(`the icon "${source}" is ${isTaken ? '' : 'not '}shown`, () => assert.equal(isFaviconSource(source), isTaken));
}
