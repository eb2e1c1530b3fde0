/*
 * Drives whole conversations through `chat.say` and checks what a typed slash command answers and
 * what it leaves changed in the loop. The fixture's server replies 'Yes.' to each request; tests
 * that need stored conversations mix in dependencies backed by a session store in a temporary
 * folder. The assertions read the answer's text and route, the loop's session and history, and the
 * requests that reached the server. The last test calls `relativeTime` directly with a fixed time.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { SessionStore } from '../../sessions/session-store.ts';
import type { ConversationLoopDeps } from '../contracts.ts';
import { startConversation } from '../conversation.fixture.ts';
import { TurnJournal } from '../turn/turn-journal.ts';
import { relativeTime } from './session-commands.ts';
import type { ExplicitCapture } from './slash-command.ts';

/**
 * Made once when the module loads and removed after the last test; a caller of `remembering` names
 * a subfolder, so the stores of different tests do not mix.
 */
const home = mkdtempSync(join(tmpdir(), 'qor-commands-'));
after(() => rmSync(home, { recursive: true, force: true }));

/**
 * The journal writes to the same store that the commands list and load from. With two stores,
 * `/sessions` would not find what was said.
 */
function remembering(folder: string): Partial<ConversationLoopDeps> {
  const sessions = new SessionStore({ home: join(home, folder) });
  return {
    memoryManager: { sessions },
    createTurnJournal: (sessionId, history) => new TurnJournal(sessions, sessionId, history),
  };
}

test('a conversation that was left by a command is whole when it is opened again by its short id', async () => {
  await using chat = await startConversation({ text: 'Yes.' }, remembering('left'));
  const first = chat.loop.getSessionId();
  // Three questions with an answer each make the six messages that `/load` reports below.
  for (const question of ['One?', 'Two?', 'Three?']) await chat.say(question);
  const rows = chat.loop.getHistory().getMessages();

  assert.equal((await chat.say('/new')).route, 'command');
  assert.notEqual(chat.loop.getSessionId(), first);
  assert.equal(chat.loop.getHistory().length, 0);
  await chat.say('Elsewhere?');
  // Three questions before `/new` and one after it make four requests, so the command itself sent
  // none.
  assert.equal(chat.server.requests.length, 4, 'no model is asked about a command');

  const { text } = await chat.say('/sessions');
  assert.match(text, /now\)\s— this conversation/);
  const listed = /- (\S+…)/g;
  // The list also holds the current conversation, so the first one is found by the eight leading
  // characters that its short id shares with the full one. The ellipsis stays in `shown`: `/load`
  // has to accept an id just as it was listed.
  const shown = [...text.matchAll(listed)].map(([, id]) => id!).find((id) => first.startsWith(id.slice(0, 8)))!;
  assert.match((await chat.say(`/load ${shown}`)).text, /with 6 messages/);
  assert.deepEqual(chat.loop.getHistory().getMessages(), rows);
});

test('what is not typed by the user runs no command', async () => {
  await using chat = await startConversation({ text: 'Yes.' });
  const { sessionId } = chat.loop;
  // The route is still 'command': the text is answered with a refusal and the session stays as it
  // was.
  const { text, route } = await chat.say('/new', { inputOrigin: 'queue-auto' });
  assert.deepEqual([text, route], ['Commands run only when you type them yourself.', 'command']);
  assert.equal(chat.loop.getSessionId(), sessionId);
});

test('commands say what they did, and what they cannot do here', async () => {
  const captures: ExplicitCapture[] = [];
  await using chat = await startConversation(
    { text: 'Yes.' },
    {
      ...remembering('answers'),
      memoryCaptureService: {
        enqueueAutomatic: () => undefined,
        scheduleFallbackDrain: () => undefined,
        captureExplicit: async (capture) => {
          captures.push(capture);
          // Makes saving fail for the row '/remember broken', which must get an answer and not an
          // exception.
          if (capture.content === 'broken') throw new Error('disk full');
          return { status: 'saved', entry: { title: capture.title } };
        },
      },
    },
  );
  // The rows run in order in one conversation. The second row's content has 100 characters, and
  // its line break comes back as a space. '/constructor' is a name that plain objects inherit, so
  // a command looked up as a bare property would be found there; it has to count as unknown.
  for (const [input, answer] of [
    ['/remember', /behind the command/],
    [`/remember a\nb${'c'.repeat(97)}`, /^Remembered: a bc+$/],
    ['/remember broken', /not saved/],
    ['/memory', /Nothing/],
    ['/load', /Name a conversation/],
    ['/load nowhere', /starts with nowhere/],
    ['/goal', /cannot have a goal/],
    ['/permission mode allow', /cannot be changed/],
    ['/tools', /No tools/],
    ['/constructor', /no command \/constructor/],
    ['/help', /\/compact/],
  ] as const) {
    assert.match((await chat.say(input)).text, answer, input);
  }
  // The first capture is that of the long text: '/remember' without content reached no capture,
  // and the 100 characters were cut to a title of 40.
  assert.equal(captures[0]?.title.length, 40);
});

test('the model of one conversation changes to a model that its provider lists, and back', async () => {
  await using chat = await startConversation({ text: 'Yes.' });
  const settings = chat.loop.settingsService;
  const llm = settings.get('llm');
  // Merges the change into the object that `get('llm')` returned and writes nothing to disk.
  settings.patch = async ({ llm: change }) => Object.assign(llm, change);

  assert.match((await chat.say('/model')).text, /test-model/);
  assert.match((await chat.say('/model two words')).text, /no spaces/);
  assert.match((await chat.say('/model imagined')).text, /has no model imagined/);
  // Neither of the two refused names may leave an override behind.
  assert.equal(chat.loop.modelOverride, undefined);

  // The name has to be in the provider's cached list before it can be chosen, which is what
  // 'imagined' lacked.
  Object.values(llm.modelListCache)[0]!.models.push('bigger');
  assert.match((await chat.say('/model bigger')).text, /now uses bigger/);
  await chat.say('Hello');
  // The answer's wording would not prove the change; the model in the last request does.
  assert.equal((chat.server.requests.at(-1)!.body as { model: string }).model, 'bigger');
  assert.match((await chat.say('/model default')).text, /: test-model$/);
});

test('a compaction that the user stops says nothing', async () => {
  await using chat = await startConversation({ text: 'Yes.' });
  const stop = new AbortController();
  // The stop arrives while the compaction runs, and the method still returns normally with a
  // summary. That result must be dropped, not shown.
  chat.loop.manualCompact = async () => {
    stop.abort(new Error('stop'));
    return { compacted: false, compactedAt: null, summary: 'half', removedMessageCount: 0 };
  };
  const result = await chat.say('/compact', { abortSignal: stop.signal });
  assert.deepEqual([result.text, result.stopReason], ['', 'interrupted']);
  assert.ok(!chat.events.some(({ kind }) => kind === 'assistant.text.delta'));
});

test('times are told in the largest unit that has passed', () => {
  const now = Date.UTC(2027, 0, 2);
  // Units are cut down, not rounded: 90 minutes are one and a half hours and read '1 hour ago',
  // and 59 seconds do not yet make a minute.
  for (const [ago, text] of [
    [0, 'now'],
    [59_000, 'now'],
    [90 * 60_000, '1 hour ago'],
    [86_400_000, 'yesterday'],
  ] as const) {
    assert.equal(relativeTime(new Date(now - ago), now), text);
  }
});
