/*
 * Tests what changes or copies the history of a chat: rewinding, editing, retrying, going on,
 * exporting and importing, forking, branching and deleting. Most tests start a host with
 * `startChatDomain`, send typed messages that a script answers, and then compare what the window
 * is shown, at times also with what the store holds. Steps of a script list are used up in order,
 * so the order of the requests in a test is part of what it checks. Two tests need no host and
 * call the import check and the sub-agent lookup directly.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { CHANNELS } from '../../../contract/app-contract.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { startChatDomain, TYPED } from './chat-domain.fixture.ts';
import { validateChatImportFile } from './chat-import-file.ts';
import { isSubAgentReferencedInHistory } from './sub-agent-transcript.ts';

const { chat } = CHANNELS;
const typed = (input: string, more: object = {}) => ({ input, attachments: [], ...TYPED, ...more });
/**
 * A script step with which the model's request fails; the turn then rejects.
 */
const failure = { status: 400, message: 'No.' };

type Domain = Awaited<ReturnType<typeof startChatDomain>>;
/**
 * Prefers `displayText`, so a message that the host wrote for the user appears as the window shows
 * it.
 */
const shown = async ({ ask }: Domain) => {
  const { messages } = await ask(chat.getHistory, 'main');
  return messages.map(({ content, displayText }: any) => displayText ?? content);
};
/**
 * Matches the content exactly and throws if no message has it, so a wrong text fails here and not
 * later.
 */
const idOf = async ({ ask }: Domain, text: string): Promise<string> => {
  const { messages } = await ask(chat.getHistory, 'main');
  return messages.find(({ content }: any) => content === text).messageId;
};

const persona = { id: 'critic', name: 'Critic', systemPromptAdd: 'Doubt everything.' };
const personaPromptStore = { get: async (id: string) => (id === persona.id ? persona : null) };

test('a rewind gives the message back with its persona, on disk too; an answer cannot be rewound to', async (t) => {
  const domain = await startChatDomain(t, [{ text: 'One.' }, { text: 'Two.' }], { personaPromptStore });
  const { ask, services } = domain;
  await ask(chat.send, typed('First'), 'main');
  await ask(chat.send, typed('Second', { personaPromptId: 'critic' }), 'main');
  const rewind = (id: string, mode?: string) => ask(chat.rewindTo, id, 'main', mode);
  assert.equal((await rewind(await idOf(domain, 'One.'))).error, 'not-a-user-message');
  assert.equal((await rewind('unknown')).error, 'message-not-found');
  // The mode is checked before the message: `x` is unknown as well, yet the error names the mode.
  assert.equal((await rewind('x', 'everything')).error, 'invalid-rewind-mode');
  const id = await idOf(domain, 'Second');
  // This host was given no way to restore files, so `both` is refused as a whole. The conversation
  // stays uncut, which the next rewind with the same id depends on.
  assert.equal((await rewind(id, 'both')).error, 'code-checkpoint-unavailable');
  // Without a mode only the conversation is cut. The message itself goes too and comes back as
  // text, so two of the four rows remain.
  assert.deepEqual(await rewind(id), { ok: true, text: 'Second', personaPromptId: 'critic' });
  assert.deepEqual(await shown(domain), ['First', 'One.']);
  const { sessions } = services.memoryManager;
  assert.equal(sessions.loadSession(services.conversationLoop.getSessionId())!.length, 2);
});

test('files are restored before the conversation is cut, and a refusal leaves it whole', async (t) => {
  // Each restore takes one answer off this list, so its length also fixes how often files may be
  // restored: three times.
  const answers = [{ ok: false, error: 'code-restore-conflict' }, { ok: true }, { ok: true }];
  const rows: string[] = [];
  const domain = await startChatDomain(
    t,
    { text: 'Done.' },
    { restoreCodeCheckpoint: async () => answers.shift(), auditLogger: { log: ({ input }: any) => rows.push(input) } },
  );
  const { ask } = domain;
  const picture = { type: 'image', image: 'data:image/png;base64,AAAA', mimeType: 'image/png' };
  await ask(chat.send, typed('Change it'), 'main');
  await ask(chat.send, typed('Like this', { attachments: [picture] }), 'main');
  const id = await idOf(domain, 'Change it');
  const { messages } = await ask(chat.getHistory, 'main');
  // The history is question, answer, question, answer; index 2 is therefore the message with the
  // picture.
  const withPicture = messages[2].messageId;
  assert.equal((await ask(chat.rewindTo, id, 'main', 'both')).error, 'code-restore-conflict');
  // Refused before any file is touched: had it used up an answer, the last rewind below would find
  // the list empty.
  assert.equal((await ask(chat.rewindTo, withPicture, 'main', 'both')).error, 'attachment-not-restorable');
  // With `code` the conversation stays at its four rows, so there is no text to give back, and the
  // picture is no obstacle.
  assert.deepEqual(await ask(chat.rewindTo, withPicture, 'main', 'code'), { ok: true, text: '' });
  assert.equal((await shown(domain)).length, 4);
  assert.deepEqual(await ask(chat.rewindTo, id, 'main', 'both'), { ok: true, text: 'Change it' });
  assert.deepEqual(await shown(domain), []);
  // Other actions are logged here as well, some without an input, hence the `?.` and the filter.
  // The refusal because of the picture leaves no row.
  const checkpoints = rows.filter((input) => input?.startsWith('code_checkpoint'));
  assert.deepEqual(checkpoints, [
    `code_checkpoint_refused:${id}:both`,
    `code_checkpoint_restored:${withPicture}:code`,
    `code_checkpoint_restored:${id}:both`,
  ]);
});

test('an edited message replaces all that followed; one that never gets into the conversation changes nothing', async (t) => {
  const deny = { decision: 'deny', reason: 'not now' };
  // The hook reads this variable at each message, so the test can switch between allowing and
  // denying while the host runs.
  let decision: object = { decision: 'allow' };
  const scriptHookManager = { runUserPromptSubmit: async () => decision, runLifecycleEvent: async () => undefined };
  const script = [{ text: 'One.' }, { text: 'Two.' }, { text: 'Better.' }];
  const domain = await startChatDomain(t, script, { scriptHookManager });
  const { ask } = domain;
  await ask(chat.send, typed('First'), 'main');
  await ask(chat.send, typed('Second'), 'main');
  const id = await idOf(domain, 'First');
  const edit = (text: string, messageId = id) => ask(chat.editResend, messageId, text, 'main', TYPED);
  assert.equal((await edit('  ')).error, 'empty-text');
  assert.equal((await edit('New', 'unknown')).error, 'message-not-found');
  decision = deny;
  // The denial comes from the hook, before the model is asked, so `Better.` is still the next step
  // of the script.
  await assert.rejects(edit('New first'), /not now/);
  // All four rows are still there: the old ones must not be lost for a new message that was turned
  // away.
  assert.deepEqual(await shown(domain), ['First', 'One.', 'Second', 'Two.']);
  decision = { decision: 'allow' };
  const { ok, result } = await edit('New first');
  assert.deepEqual([ok, result.text], [true, 'Better.']);
  assert.deepEqual(await shown(domain), ['New first', 'Better.']);
});

test('a new answer that fails gives the old one back, in memory and on disk', async (t) => {
  const domain = await startChatDomain(t, [{ text: 'Good.' }, failure, { text: 'Best.' }]);
  const { ask, services } = domain;
  await ask(chat.send, typed('Question'), 'main');
  const sessionId = services.conversationLoop.getSessionId();
  // The last message is an answer, so there is nothing to go on from; only a retry may replace it.
  assert.equal((await ask(chat.continueLastUser, { sessionId, intent: TYPED }, 'main')).error, 'last-message-not-user');
  assert.equal((await ask(chat.retryEffort, { sessionId: 'other' }, 'main', TYPED)).error, 'session-mismatch');
  // This retry uses up the failing step of the script, and the next one gets `Best.`.
  await assert.rejects(ask(chat.retryEffort, { sessionId }, 'main', TYPED));
  assert.deepEqual(await shown(domain), ['Question', 'Good.']);
  // The store is checked too: an old answer restored only in memory would be missing after the
  // session is loaded again.
  assert.equal(services.memoryManager.sessions.loadSession(sessionId)!.at(-1)!.content, 'Good.');
  await ask(chat.retryEffort, { sessionId }, 'main', TYPED);
  assert.deepEqual(await shown(domain), ['Question', 'Best.']);
});

test('an answer that was cut short is gone on with, one that failed at once is asked for again', async (t) => {
  const cut = { text: ['Half', ' of', ' it'], ending: 'silence' as const };
  const domain = await startChatDomain(t, [cut, { text: 'The rest.' }, failure, { text: 'Now it works.' }]);
  const { ask, services, window, server } = domain;
  const sessionId = services.conversationLoop.getSessionId();
  const goOn = () => ask(chat.continueLastUser, { sessionId, intent: TYPED }, 'main');
  assert.equal((await goOn()).error, 'no-user-message');
  // Not awaited here, because the answer stays open until the abort below; awaiting it would block
  // the test.
  const first = ask(chat.send, typed('Write'), 'main');
  // Waits for the first piece, so that the abort surely leaves half an answer to go on from.
  await window.frame(({ type }) => type === 'text_delta');
  await ask(chat.abort, 'main');
  // A send that was aborted resolves; it does not reject as a failed one does.
  await first;
  assert.equal((await goOn()).result.text, 'The rest.');
  const [, half, resumed] = await shown(domain);
  // Only the beginning is compared, as it is not fixed how many pieces arrive before the abort.
  assert.match(half, /^Half/);
  assert.equal(resumed, 'Go on');

  // Here no piece of an answer came, so the user's message is the last one. Going on asks it again
  // and adds no `Go on` row, as the last two rows show.
  await assert.rejects(ask(chat.send, typed('More'), 'main'));
  assert.equal((await goOn()).result.text, 'Now it works.');
  assert.deepEqual((await shown(domain)).slice(-2), ['More', 'Now it works.']);
  assert.match(JSON.stringify(server.requests.at(-1)!.body), /More/);
});

/**
 * Holds a run of three backticks and one of four, so neither length can fence this text in the
 * Markdown export.
 */
const FENCED = 'Before\n```json\n{"a": 1}\n```\n````\nafter';

test('a conversation with fences in its tool results is exported and comes back as a new one', async (t) => {
  const domain = await startChatDomain(t, { text: 'Read it.' });
  const { ask, services, window, home } = domain;
  const rows: ChatMessage[] = [
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Look' },
        { type: 'text', text: 'notes' },
      ],
      meta: { messageId: 'm1' },
    },
    {
      role: 'assistant',
      content: 'I look.',
      thought: 'Two\nlines',
      thinkingBlocks: [{ thinking: 'Two\nlines', signature: 's' }],
      toolCalls: [{ id: 'c1', name: 'read_file', input: { path: 'a.md' }, source: 'builtin', category: 'read' }],
    },
    { role: 'tool_result', toolUseId: 'c1', toolName: 'read_file', content: FENCED, isError: true },
    { role: 'assistant', content: 'Read it.' },
  ];
  // The open conversation has no messages yet, and that alone is refused, before any dialog.
  assert.equal((await ask(chat.export, 'json')).error, 'empty');
  assert.equal((await ask(chat.export, 'pdf')).error, 'invalid-format');
  assert.equal((await ask(chat.export, 'json', 'unknown')).error, 'not-found');
  await services.memoryManager.sessions.saveSession('stored', rows);
  // The window has no answers set, so the save dialog returns no path, which counts as canceled.
  assert.deepEqual(await ask(chat.export, 'json', 'stored'), { ok: false, error: 'canceled', canceled: true });

  const [json, markdown] = [join(home, 'chat.json'), join(home, 'chat.md')];
  // `saveAs` answers the export, `files` the import further down, which therefore reads the JSON
  // file even after `saveAs` has changed.
  window.answers = { saveAs: json, files: [json] };
  for (const format of ['json', 'markdown']) {
    // Both rounds save under `chat.json`, and even the one that asks for Markdown writes JSON: the
    // ending of the chosen name outweighs the format asked for.
    assert.deepEqual(await ask(chat.export, format, 'stored'), { ok: true, filePath: json });
    assert.equal(JSON.parse(readFileSync(json, 'utf8')).sessionId, 'stored', 'the name decides');
  }
  window.answers.saveAs = markdown;
  await ask(chat.export, 'markdown', 'stored');
  const text = readFileSync(markdown, 'utf8');
  // The longest run inside is four backticks, so the fence has five; a shorter one would end
  // within the text.
  assert.ok(text.includes(`### Tool result: \`read_file\` (error)\n\n\`\`\`\`\`\n${FENCED}\n\`\`\`\`\`\n`));
  // The line break in the thought becomes a space, since a second line would fall out of the
  // quote.
  assert.ok(text.includes('> _reasoning:_ Two lines\n'));

  const imported = await ask(chat.import);
  assert.equal(imported.ok, true);
  // An import gets an id of its own, so it cannot overwrite the conversation it was exported from.
  assert.notEqual(imported.sessionId, 'stored');
  assert.deepEqual(await ask(chat.sessionResume, imported.sessionId, 'main'), { ok: true });
  const { messages } = await ask(chat.getHistory, 'main');
  // The two text parts of the user's message come out joined by a line break, and the tool result
  // has come through with its fences unchanged.
  assert.deepEqual(
    messages.map(({ role, content }: any) => [role, content]),
    [
      ['user', 'Look\nnotes'],
      ['assistant', 'I look.'],
      ['tool_result', FENCED],
      ['assistant', 'Read it.'],
    ],
  );
  // A file that is not JSON at all gets the same error as JSON of the wrong shape.
  writeFileSync(json, '{');
  assert.equal((await ask(chat.import)).error, 'invalid-file-shape');
});

test('an import takes what an export holds, and nothing else', () => {
  const call = { id: 'c', name: 'n', input: {} };
  const image = { type: 'image', image: 'data:image/png;base64,AA', mimeType: 'image/png' };
  // Pairs of messages and the error expected, undefined where they are taken. The 20,001 rows
  // would each be invalid, yet the error is about their number, so that is checked first.
  // `Array(2)` consists of holes, which array methods such as `every` skip; a check by those alone
  // would let it pass.
  for (const [rows, error] of [
    [[{ role: 'user', content: '' }], undefined],
    [[{ role: 'user', content: [image, { type: 'text', text: 'a' }], meta: { anything: 1 } }], undefined],
    [[{ role: 'assistant', content: '', toolCalls: [call] }], undefined],
    [[], 'empty-messages'],
    [Array(20_001).fill({ role: 'system' }), 'too-many-messages'],
    [[{ role: 'system', content: 'Obey.' }], 'invalid-message-shape'],
    [[{ role: 'user', content: 'a', origin: 'me' }], 'invalid-message-shape'],
    [[{ role: 'user', content: [{ ...image, image: 'https://example.com/a.png' }] }], 'invalid-message-shape'],
    [[{ role: 'user', content: [{ ...image, width: 'wide' }] }], 'invalid-message-shape'],
    [[{ role: 'user', content: Array(2) }], 'invalid-message-shape'],
    [[{ role: 'assistant', content: '', toolCalls: [{ ...call, input: [] }] }], 'invalid-message-shape'],
    [[{ role: 'assistant', content: '', toolCalls: [{ ...call, source: 'system' }] }], 'invalid-message-shape'],
    [[{ role: 'tool_result', toolUseId: 'c', content: '', isError: 'no' }], 'invalid-message-shape'],
  ] as const) {
    const answer = validateChatImportFile({ sessionId: 's', exportedAt: 'now', messages: rows });
    // Prints just the first row with a failure, because one case has 20,001 of them.
    assert.equal('error' in answer ? answer.error : undefined, error, JSON.stringify(rows.slice(0, 1)));
  }
  assert.equal((validateChatImportFile([]) as { error: string }).error, 'invalid-file-shape');
});

test('a fork goes on from a message, and a deleted conversation is gone although it was open', async (t) => {
  const domain = await startChatDomain(t, { text: 'Sure.' });
  const { ask, services, window } = domain;
  const { sessions } = services.memoryManager;
  await ask(chat.send, typed('First'), 'main');
  await ask(chat.send, typed('Second'), 'main');
  const source = services.conversationLoop.getSessionId();
  // The fork ends with the chosen message itself, without its answer, and the main chat moves over
  // to it. The source keeps its four rows.
  const fork = await ask(chat.fork, await idOf(domain, 'First'), 'main');
  assert.deepEqual(await shown(domain), ['First']);
  assert.equal((await ask(chat.fork, 'unknown', 'main')).error, 'message-not-found');
  assert.equal((await ask(chat.mainActiveState)).mainActiveSessionId, fork.sessionId);
  assert.equal(sessions.loadSession(source)!.length, 4);

  // A session can be open in one chat only; the refusal names the chat that holds it, so that the
  // window can go there.
  const other = await ask(chat.sessionResume, fork.sessionId, 'pane-1');
  assert.deepEqual(other, { ok: false, error: 'session-open-elsewhere', holderChatGroupId: 'main' });
  await ask(chat.sessionUpdate, { sessionId: source, title: ' Mine ', archived: true });
  // The title is stored without the spaces around it, and the flag `archived` becomes a time.
  const { title, archivedAt } = sessions.loadSessionMetadata(source)!;
  assert.deepEqual([title, typeof archivedAt], ['Mine', 'string']);

  // With no answer set the dialog returns button 0, which cancels; button 1 below confirms.
  assert.equal((await ask(chat.sessionDelete, { sessionId: fork.sessionId })).canceled, true);
  window.answers = { button: 1 };
  assert.deepEqual(await ask(chat.sessionDelete, { sessionId: fork.sessionId }), { ok: true, wasLoaded: true });
  await ask(chat.new, undefined, 'main');
  // Waits for saves that are still under way: one that finished after the deletion would bring the
  // transcript back, and the check below would see it.
  await sessions.whenSaved(fork.sessionId);
  assert.equal(existsSync(sessions.folders.transcript(fork.sessionId)), false);
  assert.deepEqual(await shown(domain), []);
});

test('the click that makes a branch lets its last question be answered, once', async (t) => {
  const domain = await startChatDomain(t, { text: 'Answer.' });
  const { ask, services } = domain;
  const { sessions } = services.memoryManager;
  await ask(chat.send, typed('Question'), 'main');
  const sessionId = services.conversationLoop.getSessionId();
  // The snapshot is stored under number 1, and the metadata below uses the same `compactNum`, by
  // which the view is asked for.
  await sessions.saveCheckpointSnapshot(sessionId, 1, sessions.loadSession(sessionId)!);
  const checkpoint = {
    id: 'c',
    triggeredAt: '2027-01-01T00:00:00.000Z',
    trigger: 'manual',
    ctxUsageAtTrigger: 0.5,
  } as const;
  await sessions.updateSessionMetadata(sessionId, (metadata) =>
    sessions.appendCheckpoint(metadata, { ...checkpoint, summary: null, messageCountAtTrigger: 1, compactNum: 1 }),
  );
  const at = { sessionId, compactNum: 1 };
  const view = await ask(chat.enterCheckpointView, at, 'main');
  assert.equal(view.messageIndexAtCreation, 1);
  // The snapshot holds question and answer, but the checkpoint counts one message, so the view
  // stops after the question.
  assert.deepEqual(
    view.messages.map(({ content }: { content: string }) => content),
    ['Question'],
  );
  const branch = await ask(chat.branchFromCheckpoint, { ...at, intent: TYPED }, 'main');
  assert.equal(branch.shouldAutoContinue, true);
  const { newSessionId, branchContinuation } = branch;
  // The branch must be open in the chat first, as going on refers to the session loaded there.
  await ask(chat.sessionResume, newSessionId, 'main');
  // Sends no intent of the user; the grant from the branch is the only permission it carries.
  const goOn = () => ask(chat.continueLastUser, { sessionId: newSessionId, branchContinuation }, 'main');
  assert.equal((await goOn()).result.text, 'Answer.');
  // The first call spent the grant. By now the last message is an answer as well, yet the error is
  // about the grant.
  assert.equal((await goOn()).error, 'branch-continuation-refused');
});

test('a sub-agent is known by the call that started it or by its result', () => {
  const rows: ChatMessage[] = [
    { role: 'assistant', content: '', toolCalls: [{ id: 'a', name: 'agent_spawn', input: { resumeId: 'old' } }] },
    { role: 'tool_result', toolUseId: 'a', content: '{"childSessionId":"new"}' },
    { role: 'assistant', content: '', toolCalls: [{ id: 'b', name: 'read_file', input: { resumeId: 'trick' } }] },
  ];
  // `old` is found in the input of the call and `new` in its result, while `trick` belongs to
  // another tool and does not count. The text `undefined` would match if a missing id were turned
  // into a string before the comparison.
  const known = ['old', 'new', 'trick', 'undefined'].filter((id) => isSubAgentReferencedInHistory(rows, id));
  assert.deepEqual(known, ['old', 'new']);
});
