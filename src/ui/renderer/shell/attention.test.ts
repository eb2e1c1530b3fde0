/*
 * Runs a table of situations through `attributeAttention`, one test for each row. Small builders
 * make tiles, session rows, side chats and questions, and a row gives just the sources it is
 * about, the rest being empty. The sets found are compared as arrays, so the order in which ids
 * were added counts as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AttentionSources, type AttentionTile, attributeAttention } from './attention.ts';

/**
 * A pane on screen that asks nothing; `more` is spread last so that a case can override any of it.
 */
const tile = (chatGroupId: string, sessionId: string, more: Partial<AttentionTile> = {}): AttentionTile => ({
  chatGroupId,
  sessionId,
  paneHidden: false,
  askQuestions: [],
  childSessionIds: [],
  sideChat: null,
  ...more,
});
/**
 * The family 'main' is any listed conversation that is no side chat, since the code under test
 * looks for 'side-chat' alone.
 */
const row = (id: string, family = 'main', originSessionId?: string) => ({ id, family, originSessionId });
const hidden = { paneHidden: true };
/**
 * The side chat has the fixed id 'side', which the cases repeat in their approvals and
 * expectations.
 */
const sideChat = (shown: boolean, ...questions: string[]) => ({
  sideChat: { sessionId: 'side', shown, askQuestions: questions.map((sessionId) => ({ sessionId })) },
});
const asked = (...ids: string[]) => ({ askQuestions: ids.map((sessionId) => ({ sessionId })) });
/**
 * An undefined id gives an approval without the member `sessionId`.
 */
const approved = (...ids: (string | undefined)[]) => ({
  approvals: ids.map((sessionId) => (sessionId ? { sessionId } : {})),
});

type Given = Partial<AttentionSources<{ sessionId?: string }>>;
/**
 * After the sources come the expected conversations, hidden panes, side chats and the number of
 * unattributed approvals; what a row leaves out is expected empty or 0. A side chat precedes its
 * origin, as in ['side', 'a'], because its own id is added first.
 */
const cases: [name: string, given: Given, sessions: string[], panes?: string[], sideChats?: string[], rest?: number][] =
  [
    ['an approval of no conversation', approved(undefined), [], [], [], 1],
    ['an approval of an unknown conversation', approved('x'), [], [], [], 1],
    ['an approval that a view has claimed', { ...approved('x'), isClaimed: (id) => id === 'x' }, []],
    ['an approval of a listed conversation', { ...approved('a'), sessions: [row('a')] }, ['a']],
    [
      'an approval of a sub-agent in a hidden pane',
      { ...approved('child'), tiles: [tile('main', 'a', { ...hidden, childSessionIds: ['child'] })] },
      ['a'],
      ['main'],
    ],
    [
      'an approval of a side chat on screen',
      { ...approved('side'), tiles: [tile('main', 'a', sideChat(true))] },
      ['side', 'a'],
    ],
    [
      'an approval of a side chat behind its tab',
      { ...approved('side'), tiles: [tile('main', 'a', sideChat(false))] },
      ['side', 'a'],
      [],
      ['side'],
    ],
    [
      'an approval of a side chat that no pane holds',
      { ...approved('s'), sessions: [row('s', 'side-chat', 'a')] },
      ['s', 'a'],
      [],
      ['s'],
    ],
    [
      'questions of the conversation, its sub-agent and another one',
      { tiles: [tile('main', 'a', { ...asked('a', 'child', 'other'), childSessionIds: ['child'] })] },
      ['a', 'other'],
    ],
    [
      'a question of a side chat in a hidden pane',
      { tiles: [tile('group-1', 'a', { ...hidden, ...sideChat(true, 'side') })] },
      ['side', 'a'],
      ['group-1'],
      ['side'],
    ],
    [
      'cards of conversations on screen, hidden, listed and unknown',
      {
        overlayCards: [
          { originSessionId: 'a' },
          { originSessionId: 'b' },
          { originSessionId: 'c' },
          { originSessionId: 'd' },
          {},
        ],
        tiles: [tile('main', 'a'), tile('group-1', 'b', hidden)],
        sessions: [row('a'), row('c')],
      },
      ['b', 'c'],
      ['group-1'],
    ],
  ];

for (const [name, given, sessions, panes = [], sideChats = [], rest = 0] of cases) {
  test(`attention: ${name}`, () => {
    // Spread before `given`, so a case replaces just the sources it names.
    const none = { sessions: [], tiles: [], approvals: [], overlayCards: [], isClaimed: () => false };
    const found = attributeAttention({ ...none, ...given });
    assert.deepEqual(
      [[...found.sessionIds], [...found.hiddenPaneIds], [...found.sideChatSessionIds], found.unattributed.length],
      [sessions, panes, sideChats, rest],
    );
  });
}
