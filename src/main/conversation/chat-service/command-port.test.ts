/*
 * Checks who may command a conversation, that one turn runs at a time, and that a remote device
 * controls its own turns alone. The turns run against a scripted model whose answer starts and
 * then falls silent, so that they stay open until something stops them. Each such test therefore
 * ends its turn by an abort, a cancel or a lost pairing, and then looks at the stop reason.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachLogTarget } from '../../logging/logger.ts';
import type { TurnResult } from '../contracts.ts';
import { startChat, typed } from './chat-service.fixture.ts';
import {
  assertConversationActor,
  type ConversationActor,
  createTailnetControllerActor,
  DESKTOP_OWNER,
  LOOPBACK_SURFACE,
} from './conversation-actors.ts';

attachLogTarget({ write: () => {} });

/**
 * Two characters repeated 32 times make the 64 lower-case hex digits that an identity needs.
 */
const identity = 'ab'.repeat(32);
/**
 * An epoch of 1 is the lowest that passes. The case without an epoch below puts 0 in its place.
 */
const binding = { bridgeId: 'b', bridgeEpoch: 1, routeId: 'r', routeEpoch: 1, scope: 's' };
const bridge = { kind: 'platform-bridge', actorId: `bridge:${identity}`, bridgeGuard: { isCurrent: () => true } };
const guard = { isCurrent: () => true, refreshCurrent: async () => true };

// Each actor differs from an accepted one in a single point where it can. Capitals fail because an
// identity has one spelling, and half a pairing fails because a guard without its share proves
// nothing.
for (const [name, actor, accepted] of [
  ['the user at this machine', DESKTOP_OWNER, true],
  ['a user with another id', { ...DESKTOP_OWNER, actorId: 'me' }, false],
  ['a local program', LOOPBACK_SURFACE, true],
  ['a device', { kind: 'tailnet-controller', actorId: `tailnet:${identity}` }, true],
  ['a device in capitals', { kind: 'tailnet-controller', actorId: `tailnet:${identity.toUpperCase()}` }, false],
  ['half a pairing', { kind: 'tailnet-controller', actorId: `tailnet:${identity}`, pairedShareGuard: guard }, false],
  ['a bridge', { ...bridge, bridgeBinding: binding }, true],
  ['a bridge without an epoch', { ...bridge, bridgeBinding: { ...binding, routeEpoch: 0 } }, false],
  ['somebody else', { kind: 'admin', actorId: 'root' }, false],
  ['nobody', null, false],
] as const) {
  test(`a conversation takes ${accepted ? 'commands' : 'no command'} of ${name}`, () => {
    const check = () => assertConversationActor(actor);
    if (accepted) check();
    else assert.throws(check, { code: 'conversation-command-actor-unsupported' });
  });
}

test('while a turn runs no other command is taken, and a refused one leaves nothing behind', async () => {
  await using chat = await startChat({ text: 'One', ending: 'silence' });
  const device = createTailnetControllerActor(identity);
  // The turn is tracked as soon as submit returns, so the next two commands meet a running one
  // without any waiting.
  const running = chat.port.submit(DESKTOP_OWNER, typed('Hello'))!;
  // The two ways of commanding refuse differently: execute rejects with a code, submit returns
  // null.
  await assert.rejects(chat.port.execute(LOOPBACK_SURFACE, typed('Me too')), { code: 'streaming-active' });
  const publicTurn = { turnId: 't1', abortController: new AbortController() };
  assert.equal(chat.port.submit(device, { ...typed('And me'), publicTurn }), null);
  // The refused command had registered its turn id before it was turned down. The id has to be
  // free again afterwards.
  assert.equal(chat.runtime.turns.hasActiveTurn('t1'), false);
  chat.runtime.activity.abortActiveTurn();
  assert.equal(((await running.completion) as TurnResult).stopReason, 'interrupted');
});

test('a device stops its own turn and no other', async () => {
  await using chat = await startChat({ text: 'One', ending: 'silence' });
  const device = createTailnetControllerActor(identity);
  const other = createTailnetControllerActor('cd'.repeat(32));
  const cancel = { kind: 'turn.cancel-own', turnId: 't1' } as const;
  // Resolves at the first piece of text, so the cancels below meet a turn that is really under
  // way. Further pieces resolve it again without effect.
  const streaming = new Promise<void>((resolve) => {
    chat.runtime.timeline.subscribe(({ event }) => event.kind === 'assistant.text.delta' && resolve());
  });
  const publicTurn = { turnId: 't1', abortController: new AbortController() };
  const submitted = chat.port.submit(device, { kind: 'message.send', payload: { input: 'Hello' }, publicTurn })!;
  assert.equal(submitted.publicTurnId, 't1');
  await streaming;
  // Another device and the user at this machine get the answer for an unknown turn, which doesn't
  // tell them that t1 exists.
  for (const actor of [other, DESKTOP_OWNER] as ConversationActor[]) {
    assert.deepEqual(await chat.port.execute(actor, cancel), { ok: false, error: 'turn-not-found' });
  }
  assert.deepEqual(await chat.port.execute(device, cancel), { ok: true, cancelled: true });
  assert.equal(((await submitted.completion) as TurnResult).stopReason, 'interrupted');
  // The port releases the id when the turn settles, through a callback attached before this test
  // could await the same promise. So t1 is gone by now.
  assert.deepEqual(await chat.port.execute(device, cancel), { ok: false, error: 'turn-not-found' });
});

test('a device that lost its pairing speaks no more, and its turn ends', async () => {
  let isPaired = true;
  await using chat = await startChat({ text: 'One', ending: 'silence' });
  // The guard reads the variable on each call, so the actor itself stays unchanged while its
  // pairing ends.
  const actor = createTailnetControllerActor(identity, {
    pairedShare: { pairingId: 'p', epoch: 1 },
    pairedShareGuard: { ...guard, isCurrent: () => isPaired },
  });
  const send = {
    kind: 'message.send',
    payload: { input: 'Hello', inputOrigin: 'user-keyboard', userActivation: true },
  } as const;
  // Takes the pairing away in the middle of the answer. The change alone stops nothing: the turn
  // ends because the port is told to check its public turns again.
  chat.runtime.timeline.subscribe(({ event }) => {
    if (event.kind !== 'assistant.text.delta') return;
    isPaired = false;
    chat.port.revalidatePublicTurns();
  });
  const publicTurn = { turnId: 't1', abortController: new AbortController() };
  const { completion } = chat.port.submit(actor, { ...send, publicTurn })!;
  assert.equal(((await completion) as TurnResult).stopReason, 'interrupted');
  assert.deepEqual(await chat.port.execute(actor, send), { ok: false, error: 'remote-controller-revoked' });
  // The second message was refused before it reached the model, so one request remains.
  assert.equal(chat.server.requests.length, 1);
  // The payload claimed the keyboard, but the port replaced the origin by that of the device. A
  // single entry also shows that the refused message left no trace in the timeline.
  const origins = chat.events.flatMap((event) => (event.kind === 'user.message' ? [event.origin] : []));
  assert.deepEqual(origins, ['tailnet-surface'], 'it has no keyboard here');
});
