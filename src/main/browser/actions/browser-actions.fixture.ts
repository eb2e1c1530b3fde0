// An agent in a real page: the shell, the authority over tabs and a site, without the application around them.
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import { testShell } from '../../../../test/desktop/test-shell.ts';
import type { BrowserActionContext } from '../contracts.ts';
import { openTabs, WINDOW } from '../tabs/tab-authority.fixture.ts';
import { createBrowserActions } from './browser-actions.ts';

/**
 * A string is served as an HTML page, an object as the headers of a 302 redirect. Port 0 lets the
 * system choose a free port, so several sites can run side by side as different origins.
 */
export async function site(t: TestContext, answer: (request: IncomingMessage) => string | { location: string }) {
  const server = createServer((request, response) => {
    const body = answer(request);
    if (typeof body === 'string') response.setHeader('content-type', 'text/html').end(body);
    else response.writeHead(302, body).end();
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  t.after(() => {
    server.close();
    // `close` only stops new connections; those that the browser keeps alive would hold the server
    // open.
    server.closeAllConnections();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Without a `pickFiles` of its own, a test has a user who picks nothing.
 */
export async function openAgentPage(t: TestContext, pickFiles: () => Promise<string[]> = async () => []) {
  const { shell, page } = await testShell(t);
  await shell.start({ headless: true });
  const window = await shell.openWindow(page);
  const { contents } = await window.createView('agent');
  const { tabs, userTab, attach } = openTabs();
  const tab = userTab('browser:1', attach(contents as never));
  // The authority hears of input and new documents only through these two events.
  contents.on('input-event', (event) => tabs.userInput(contents.id, event));
  contents.on('did-navigate', () => tabs.documentChanged(contents.id));
  const actions = createBrowserActions({ tabs, pickFiles });

  /** One action of an agent, which has the tab for its time. */
  const act = async <T>(
    work: (context: BrowserActionContext) => Promise<T>,
    more: Partial<BrowserActionContext> = {},
  ): Promise<T> => {
    // A lease for each action, given back even after a failure, so that the next one can take the
    // tab.
    const lease = tabs.acquireControl(tab, { sessionId: 'agent' });
    try {
      // Without the `await`, the lease would be released while the work still runs.
      return await work({ tab, signal: tab.actions.signal, leaseId: lease.id, ...more });
    } finally {
      tabs.releaseControl(tab.handle, lease.id);
    }
  };
  // Looks into the page by a session of its own, without a lease, so it also works between
  // actions.
  const inPage = async (expression: string) => {
    const session = await contents.debug();
    const { result } = await session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
    await session.detach();
    return result.value;
  };
  /** The name of an element in a new snapshot, by what its line says. */
  const find = async (line: string | RegExp): Promise<string> => {
    // The snapshot is a complete action: its lease is over before the ref is used.
    const { text } = await act((context) => actions.snapshot(context));
    // The first matching line counts, and it must carry a ref.
    const found = text.split('\n').find((one) => (typeof line === 'string' ? one.includes(line) : line.test(one)));
    const ref = /\[ref=(e\d+)\]/.exec(found ?? '')?.[1];
    if (!ref) throw new Error(`nothing like ${line} in\n${text}`);
    return ref;
  };
  return { window, contents, tabs, tab, actions, act, inPage, find, WINDOW };
}
