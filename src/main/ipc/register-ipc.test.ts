/*
 * Tests whom createIpc admits, which gestures it demands, how registerIpcHandlers orders and
 * connects the domains, and whom emit reaches. fakeMessages takes the place of the transport: it
 * keeps the registered answers by channel, and a test calls one directly with a sender it made up.
 * setUp builds a fresh ipc and audit list for each test, while the windows are shared.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNEL_GESTURE, CHANNELS } from '../../contract/app-contract.ts';
import { ALERTS, PERMISSIONS } from '../../shared/ipc-channels.ts';
import type { ServiceMap } from '../composition/service-map.ts';
import type { DomainRegistration } from './domains.ts';
import { createIpc, emit } from './handle.ts';
import type { MessageSender, Messages } from './messages.ts';
import { registerIpcHandlers } from './register-ipc.ts';

type Answer = (sender: MessageSender, ...args: unknown[]) => unknown;

function fakeMessages() {
  const answers = new Map<string, Answer>();
  // A second answer for a channel would quietly replace the first here, so the error for a
  // duplicate has to come from createIpc.
  const add = (channel: string, answer: Answer) => void answers.set(channel, answer);
  const messages: Messages = {
    handle: add,
    handleSync: add,
    // The comma expression registers the answer and then returns an unsubscribe function that does
    // nothing.
    on: (channel, answer) => (add(channel, answer), () => {}),
  };
  return {
    messages,
    // A channel without an answer throws here, which fails the test.
    ask: (sender: MessageSender, channel: string, ...args: unknown[]) => answers.get(channel)!(sender, ...args),
  };
}

const APP = 'isolated-app://abc';
const page = `${APP}/renderer/index.html`;
const makeWindow = (id: number) => {
  const sent: unknown[][] = [];
  const contents = {
    id,
    kind: 'window' as const,
    destroyed: false,
    send: (...message: unknown[]) => void sent.push(message),
  };
  return { contents, sent };
};
/**
 * The defaults describe the admitted case, the app's own page in a main frame, so a test names
 * only what differs.
 */
const from = (window: { contents: MessageSender['contents'] }, url = page, isMain = true): MessageSender => ({
  contents: window.contents,
  frame: { isMain, url },
});

const main = makeWindow(1);
const second = makeWindow(2);
/**
 * Never listed by setUp among the app windows, which is all that sets it apart from the second
 * one.
 */
const foreign = makeWindow(3);
/**
 * Has the same id as the main window, so a check of the id alone would let it in.
 */
const guest = { contents: { ...makeWindow(1).contents, kind: 'guest' as const } };
const intent = { inputOrigin: 'user-keyboard', userActivation: true };

function setUp() {
  const rows: { input: string }[] = [];
  const { messages, ask } = fakeMessages();
  const windows = { getMainWindow: () => main, getAppWindows: () => [main, second] };
  const ipc = createIpc({ messages, ...windows, auditLogger: { log: (row: { input: string }) => rows.push(row) } });
  return { ipc, ask, rows };
}

// Each refused row breaks one condition. Installed content shares the app's origin, so the path
// must count; the copied path comes from another origin, so that must count too. The dock is not a
// main frame and passes only where the channel names it.
for (const [name, senders, sender, admitted] of [
  ['the page of an app window', 'host', from(second), true],
  ['a frame inside it', 'host', from(main, page, false), false],
  ['installed content in its place', 'host', from(main, `${APP}/__qor-content/card/index.html`), false],
  ['a site that copies the path', 'host', from(main, 'https://evil.example/renderer/index.html'), false],
  ['a window that is none of ours', 'host', from(foreign), false],
  ['a guest view', 'host', from(guest), false],
  ['a second window where only the main one may', 'main', from(second), false],
  ['the main window', 'main', from(main), true],
  ['the dock where only windows may', 'host', from(main, `${APP}/floating-dock/index.html`, false), false],
  ['the dock where it may', 'host+dock', from(main, `${APP}/floating-dock/index.html`, false), true],
] as const) {
  test(`a request of ${name} is ${admitted ? 'answered' : 'refused and audited'}`, () => {
    const { ipc, ask, rows } = setUp();
    // Counts the runs, since an answer that looks refused would not prove that the handler stayed
    // idle.
    let ran = 0;
    ipc.handle(ALERTS.listOpen, { senders }, () => ({ ok: true, ran: ++ran }) as never);
    // Compared without an await: a handler that returns a plain value gives a plain answer, and so
    // does a refusal.
    const answer = ask(sender, ALERTS.listOpen);
    assert.deepEqual(answer, admitted ? { ok: true, ran: 1 } : { ok: false, error: 'unauthorized-frame' });
    assert.equal(ran, admitted ? 1 : 0);
    assert.deepEqual(
      rows.map(({ input }) => JSON.parse(input).channel),
      admitted ? [] : [ALERTS.listOpen],
    );
  });
}

// The place says where the gesture is looked for: under intent in the payload, under intentToken,
// or as the last argument. The activation must be the boolean true, so the text 'true' is refused
// although it is truthy.
for (const [name, place, args, accepted] of [
  ['in the payload', 'payload', [{ mode: 'allow', intent }], true],
  ['in its own field', 'intentToken', [{ intentToken: intent }], true],
  ['as the last argument', 'last', ['run-1', intent], true],
  ['that is a text', 'payload', [{ intent: { ...intent, userActivation: 'true' } }], false],
  ['that another origin gives', 'last', [{ ...intent, inputOrigin: 'queue-auto' }], false],
  ['that is missing', 'last', [], false],
] as const) {
  test(`a gesture ${name} ${accepted ? 'is accepted' : 'refuses the request'}`, () => {
    const { ipc, ask } = setUp();
    let ran = false;
    ipc.handle(PERMISSIONS.setMode, { intent: place }, () => {
      ran = true;
      return { ok: true };
    });
    const answer = ask(from(main), PERMISSIONS.setMode, ...args);
    assert.deepEqual(answer, accepted ? { ok: true } : { ok: false, error: 'user-keyboard-required' });
    assert.equal(ran, accepted);
  });
}

test('no gesture channel can be answered without a check, and no channel twice', () => {
  const { ipc } = setUp();
  for (const [channel, gesture] of Object.entries(CHANNEL_GESTURE)) {
    const handle = () => ipc.handle(channel as typeof PERMISSIONS.setMode, {}, () => ({ ok: true }));
    // Thrown at registration, so a forgotten check shows up at startup and not with the first
    // request.
    if (gesture === 'required') assert.throws(handle, /needs a gesture/);
    else handle();
  }
  // The loop has already registered this channel on the same ipc, so this is its second handler.
  assert.throws(() => ipc.handle(CHANNELS.chat.send, {}, () => ({ ok: true })), /already has a handler/);
});

test('domains register in order, share the marketplace through their links, and development stays out of production', () => {
  const order: string[] = [];
  // Starts as false and is replaced by the probe, so the first entry in the order can only read
  // true if the probe was really handed over.
  let isIdle = () => false;
  const session = { id: 's1' };
  const rows: { input: string }[] = [];
  const note =
    (name: string): DomainRegistration =>
    () =>
      void order.push(name);
  const services = {
    auditLogger: { log: (row: { input: string }) => rows.push(row) },
    conversationLoop: { getSessionId: () => session.id },
    mcpManager: {
      setPackageTransactionProbe: (probe: () => boolean) => {
        isIdle = probe;
        // Called at once, before any domain has run. No marketplace is linked yet, and without one
        // the probe reports idle.
        order.push(`probe ${isIdle()}`);
      },
    },
    // An accessor on purpose: if registration copied the values, a handler would go on seeing 's1'
    // after the session changes.
    get late() {
      return session.id;
    },
  };
  const { messages, ask } = fakeMessages();
  const changed: string[] = [];
  const register = () =>
    registerIpcHandlers({
      services: services as unknown as ServiceMap,
      messages,
      // getAppWindows is left out, so the main window alone is expected as the list that the
      // settings domain sees.
      getMainWindow: () => main,
      isProduction: true,
      domains: {
        development: note('development'),
        alerts: note('alerts'),
        gitMarketplace: (_context, links) => {
          order.push('gitMarketplace');
          const handle = {
            getService: () => ({}),
            settingsChanged: () => changed.push('settings'),
            packageTransactionsIdle: () => false,
          };
          // Settings registers earlier and holds the same links object, so it sees this member
          // once a request comes.
          links.gitMarketplace = handle;
        },
        settings: (context, links) => {
          order.push('settings');
          assert.deepEqual(context.getAppWindows(), [main]);
          // The link is read inside the handler. Read during registration it would still be
          // undefined, as the marketplace comes later in the order.
          context.handle(CHANNELS.app.info, {}, () => {
            links.gitMarketplace?.settingsChanged();
            return { ok: true, late: (context as unknown as typeof services).late } as never;
          });
        },
      },
    });
  assert.ok(register().gitMarketplace);
  // The domains are given above in another sequence, so this one comes from DOMAIN_ORDER.
  // Development is missing because isProduction is true.
  assert.deepEqual(order, ['probe true', 'settings', 'gitMarketplace', 'alerts']);
  // The same probe now asks the linked marketplace, which says false.
  assert.equal(isIdle(), false);
  // Changed only after registration, so both the late service and the audit row must be looked up
  // at the time of the request.
  session.id = 's2';
  assert.deepEqual(ask(from(main), CHANNELS.app.info), { ok: true, late: 's2' });
  assert.deepEqual(changed, ['settings']);
  ask(from(foreign), CHANNELS.app.info);
  // The admitted request left no row, so the first one belongs to the foreign window.
  assert.equal(JSON.parse(rows[0]!.input).conversation, 's2');
});

test('an event reaches the windows that are still there', () => {
  // The send of a destroyed window fails the test, so emit has to look at the flag before it
  // sends.
  const gone = {
    contents: { ...makeWindow(9).contents, destroyed: true, send: () => assert.fail('sent to a closed window') },
  };
  const open = makeWindow(8);
  // The undefined entry stands for a window that does not exist; it must not keep the open one
  // after it from being reached.
  emit([gone, undefined, open], CHANNELS.window.maximizedChanged, true);
  assert.deepEqual(open.sent, [[CHANNELS.window.maximizedChanged, true]]);
});
