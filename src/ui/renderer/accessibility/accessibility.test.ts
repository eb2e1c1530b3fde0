/*
 * Checks the sounds and two helpers beside them: when a signal plays, when an event key is
 * forgotten, what a failed tone does, how a chat's frames become one ending per turn, and who owns
 * a claimed item. The signal tests use a player that only records names or an audio context that
 * stays suspended, so nothing is heard. The turn cases come from a table, each with an observer of
 * its own.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { AccessibilitySignals } from './accessibility-signals.ts';
import { ClaimRegistry } from './claim-registry.ts';
import { playSignalTone } from './signal-tones.ts';
import { TurnSettleObserver } from './turn-settle-observer.ts';

function signals(isFocused = false) {
  const played: string[] = [];
  const deps = {
    play: async (signal: string) => void played.push(signal),
    isWindowFocused: () => isFocused,
  };
  return {
    played,
    signals: new AccessibilitySignals(deps, { turnFinished: 'unfocused', approvalNeeded: 'on', turnFailed: 'off' }),
  };
}

test('a sound follows its mode, and an event counts once, also when nothing was heard', () => {
  const away = signals();
  assert.equal(away.signals.signal('turnFinished', 'a'), true);
  assert.equal(away.signals.signal('turnFinished', 'a'), false);
  // The key is new here, so this false comes from the mode off and not from a repeated event.
  assert.equal(away.signals.signal('turnFailed', 'b'), false);
  const here = signals(true);
  assert.equal(here.signals.signal('turnFinished', 'a'), false);
  here.signals.setModes({ turnFinished: 'on', approvalNeeded: 'on', turnFailed: 'on' });
  // Key a was used up while the window had focus; switching the mode on does not bring it back,
  // while the new key b plays.
  assert.equal(here.signals.signal('turnFinished', 'a'), false);
  assert.equal(here.signals.signal('turnFinished', 'b'), true);
  assert.deepEqual([away.played, here.played], [['turnFinished'], ['turnFinished']]);
});

test('the oldest event is forgotten at the 513th', () => {
  const { signals: heard } = signals();
  // Runs from 0 to 512, which is 513 keys; the last one pushes out ask:0. Asking for ask:2 again
  // adds nothing, and ask:0 then counts as new.
  for (let at = 0; at <= 512; at += 1) heard.signal('approvalNeeded', `ask:${at}`);
  assert.equal(heard.signal('approvalNeeded', 'ask:2'), false);
  assert.equal(heard.signal('approvalNeeded', 'ask:0'), true);
});

test('a sound that cannot be played is a warning, and an error for who tries it out', async () => {
  const warn = mock.method(console, 'warn', () => {});
  const broken = new AccessibilitySignals(
    {
      // resume() succeeds but the state stays suspended, which makes the player throw before it
      // builds a tone.
      play: (signal) => playSignalTone(signal, () => ({ state: 'suspended', resume: async () => {} }) as AudioContext),
      isWindowFocused: () => false,
    },
    { turnFinished: 'on', approvalNeeded: 'on', turnFailed: 'on' },
  );
  await assert.rejects(broken.preview('turnFailed'), /audio context is suspended/);
  assert.equal(broken.signal('turnFinished', 'x'), true);
  // Lets the rejected play reach its catch handler, which runs after signal has returned true.
  await new Promise(setImmediate);
  assert.match(String(warn.mock.calls[0]?.arguments[0]), /^\[accessibility-signal\] turnFinished did not play:/);
  warn.mock.restore();
});

// frames as [type, stream id, route]; "stop" is the user's
const turns: [string, (readonly [string, number?, string?] | 'stop')[], (string | null)[]][] = [
  [
    'an end told twice',
    [
      ['text_delta', 1],
      ['done', 1],
      ['done', 1],
    ],
    ['turnFinished turn:main:1'],
  ],
  [
    'a failure and its end',
    [
      ['text_delta', 1],
      ['error', 1],
      ['done', 1],
    ],
    ['turnFailed turn:main:1'],
  ],
  [
    'late frames of an older stream',
    [
      ['text_delta', 7],
      ['text_delta', 8],
      ['done', 7],
      ['done', 8],
    ],
    ['turnFinished turn:main:8'],
  ],
  [
    'turns without ids',
    [['text_delta'], ['done'], ['text_delta'], ['done']],
    ['turnFinished turn:main:seq-1', 'turnFinished turn:main:seq-2'],
  ],
  [
    'a stopped turn and the next',
    [['text_delta', 1], 'stop', ['done', 1], ['text_delta', 2], ['done', 2]],
    ['turnFinished turn:main:2'],
  ],
  [
    'a command',
    [
      ['user_message', 1],
      ['done', 1, 'command'],
    ],
    [],
  ],
];
for (const [name, frames, expected] of turns) {
  test(`how turns ended: ${name}`, () => {
    const observer = new TurnSettleObserver('main');
    const seen = frames.flatMap((frame) => {
      if (frame === 'stop') return observer.noteUserStop() ?? [];
      const [type, streamId, route] = frame;
      // Absent ids and routes are left out as keys. In the case of the late frames, the first 8
      // closes stream 7, so the done of 7 gives null and only turn:main:8 is left.
      const settled = observer.observe({ type, ...(streamId !== undefined && { streamId }), ...(route && { route }) });
      return settled ? `${settled.id} ${settled.eventKey}` : [];
    });
    assert.deepEqual(seen, expected);
  });
}

test('the first claim that fits owns an item; a replaced claim can no longer be released', () => {
  const claims = new ClaimRegistry<number>();
  const changed = mock.fn();
  claims.subscribe(changed);
  const releaseEven = claims.claim('dock', (item) => item % 2 === 0);
  claims.claim('panel', () => true);
  assert.deepEqual([claims.ownerOf(2), claims.ownerOf(3)], ['dock', 'panel']);
  // The replacement keeps the first place in the order, so 1 goes to dock although panel takes
  // everything.
  const releaseSmall = claims.claim('dock', (item) => item < 2);
  releaseEven();
  assert.deepEqual([claims.ownerOf(1), claims.ownerOf(2)], ['dock', 'panel']);
  releaseSmall();
  assert.equal(claims.ownerOf(1), 'panel');
  // Three claims and one release make 4; releaseEven changed nothing, since its claim was already
  // replaced.
  assert.deepEqual([claims.readVersion(), changed.mock.callCount()], [4, 4]);
});
