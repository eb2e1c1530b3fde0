/*
 * Pins down what the chat surface sends and which stream frames it lets through, using a fake host
 * that records every message. The first table fixes the order of arguments, the second shows which
 * sends use up the user's gesture, and the last test covers the separation of panes. User
 * activation is switched on once, before the tests are registered, and nothing here turns it off
 * again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeHost, setUserActivation } from '../../test/fake-host.ts';
import { CHANNELS } from '../contract/app-contract.ts';
import { openChannels } from './channels.ts';
import { buildPublicSurface, type ChatGroupSurface } from './chat-group-surface.ts';

const { chat } = CHANNELS;
/**
 * The proof expected when a token captured from the keyboard is handed in with a call.
 */
const spent = { inputOrigin: 'user-keyboard', userActivation: true };
/**
 * What goes out when no token was given: the origin is still the keyboard, but the activation is
 * false.
 */
const unproven = { ...spent, userActivation: false };
const appSource = { app: 'notes' };

/**
 * Only the message matters here, so a rejected answer is swallowed. Exactly one message must have
 * been sent, which also catches a method that sends twice or not at all.
 */
async function argsOf(call: (surface: ChatGroupSurface) => Promise<unknown>): Promise<unknown[]> {
  const host = createFakeHost();
  await call(buildPublicSurface(openChannels(host.link)).chatGroup('pane-2')).catch(() => {});
  assert.equal(host.sent.length, 1);
  return host.sent[0]!.args;
}

setUserActivation(true);

// Who reads these arguments is in another process: their order is the contract.
for (const [name, call, args] of [
  ['compact', (s) => s.chatCompact(), ['pane-2', undefined]],
  ['shell tasks', (s) => s.chatListShellTasks('s1'), ['pane-2', 's1']],
  ['stopping a shell', (s) => s.chatControlShellTask('s1', 'stop', 'sh1'), ['pane-2', 's1', 'stop', 'sh1']],
  ['rewind', (s) => s.chatRewindTo('m1'), ['m1', 'pane-2', 'conversation']],
  ['guidance', (s) => s.chatGuide('go', s.captureUserKeyboardIntent()), ['go', 'pane-2', spent]],
  [
    'guidance of an app',
    (s) => s.chatGuide('go', undefined, appSource),
    ['go', 'pane-2', { inputOrigin: 'app-emitted', appSource }],
  ],
  ['edit', (s) => s.chatEditResend('m1', 'new', s.captureUserKeyboardIntent()), ['m1', 'new', 'pane-2', spent]],
  ['continue', (s) => s.chatContinueLastUser('s1'), [{ sessionId: 's1', intent: unproven }, 'pane-2']],
  [
    'continue after a branch',
    (s) => s.chatContinueLastUser('s1', { branchContinuation: 'grant' }),
    [{ sessionId: 's1', branchContinuation: 'grant' }, 'pane-2'],
  ],
  ['export', (s) => s.chatExport('json'), ['json', undefined]],
] as [string, (surface: ChatGroupSurface) => Promise<unknown>, unknown[]][]) {
  test(`${name} sends its arguments in the agreed order`, async () => assert.deepEqual(await argsOf(call), args));
}

// leavesToken says whether the token is still good after the first send. An app's proposal leaves
// it alone unless it interrupts the running turn; interrupt: true makes it spend the gesture just
// as typed text does.
for (const [name, call, request, leavesToken] of [
  ['typed text', ['hi', [], 'user-keyboard'], { inputOrigin: 'user-keyboard', userActivation: true }, false],
  ['a queued message', ['hi', [], 'queue-auto'], { inputOrigin: 'queue-auto' }, true],
  ['a proposal of an app', ['hi', [], 'app-emitted', { interrupt: false }], { inputOrigin: 'app-emitted' }, true],
  [
    'one that interrupts',
    ['hi', [], 'app-emitted', { interrupt: true, sendRequestId: 'r1' }],
    { inputOrigin: 'app-emitted', interrupt: true, sendRequestId: 'r1', userActivation: true },
    false,
  ],
] as const) {
  test(`sending ${name} ${leavesToken ? 'needs no gesture and spends none' : 'spends the gesture'}`, async () => {
    const host = createFakeHost({ [chat.send]: () => ({ ok: true }) });
    const surface = buildPublicSurface(openChannels(host.link));
    const token = surface.captureUserKeyboardIntent();
    const [input, attachments, origin, options] = call;
    await surface.chatSend(input, attachments, origin, token, '', options);
    // The comparison is strict, so interrupt: false has to be missing from the request and not
    // merely false.
    assert.deepEqual(host.argsOf(chat.send), [[{ input: 'hi', attachments: [], ...request }, 'main']]);
    // A second send with the same token reveals what the first one did to it: activation is true
    // only if the token had not been used up.
    await surface.chatSend('again', [], 'user-keyboard', token);
    const [again] = host.argsOf(chat.send)[1] as [{ userActivation: boolean }];
    assert.equal(again.userActivation, leavesToken);
  });
}

test('a pane hears its own conversation and no other, until it stops listening', () => {
  const host = createFakeHost();
  const main = buildPublicSurface(openChannels(host.link));
  const heard: string[] = [];
  const stop = main.onChatStream((frame) => heard.push(`main ${frame.chatGroupId}`));
  main.chatGroup('pane-2').onChatStream((frame) => heard.push(`pane ${frame.chatGroupId}`));
  const frame = { type: 'text_delta', text: 'x' } as const;
  host.fire(chat.stream, { ...frame, chatGroupId: 'main' });
  host.fire(chat.stream, { ...frame, chatGroupId: 'pane-2' });
  // A frame without a label and a null frame must be ignored by both listeners and must not throw.
  host.fire(chat.stream, frame as never);
  host.fire(chat.stream, null as never);
  stop();
  // Comes after stop, so the main listener must not hear it; heard still holds one entry for each
  // listener.
  host.fire(chat.stream, { ...frame, chatGroupId: 'main' });
  assert.deepEqual(heard, ['main main', 'pane pane-2']);
  // A pane's surface has no way to open a surface for another group.
  assert.ok(!('chatGroup' in main.chatGroup('pane-2')));
});
