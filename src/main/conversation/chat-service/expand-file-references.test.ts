/*
 * Checks the expansion of file references in a chat from the fixture with faked tools, and its
 * helpers for excerpts, attachment numbers and turn ids directly. `startWithChanges` plays one
 * turn and hands back a `marker` that points into its change, with a mutable `changes` object. A
 * test can so alter the review or the file while the read tool is running. Refusals are told apart
 * by their error codes.
 */
import assert from 'node:assert/strict';
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { TurnReviewHunk } from '../../../contract/types/chat.ts';
import { FILE_REFERENCE_LIMITS, formatFileReference, parseFileReferences } from '../../../shared/file-references.ts';
import type { ConversationLoopDeps, ToolUseResult } from '../contracts.ts';
import { fakeTools } from '../conversation.fixture.ts';
import { checkAttachmentSlots } from './attachment-slots.ts';
import { startChat } from './chat-service.fixture.ts';
import { expandFileReferences } from './expand-file-references.ts';
import { buildExcerpt, contextBlock, excerptBudget } from './file-reference-excerpt.ts';
import { latestTurnId } from './latest-turn.ts';

const hunkOf = (oldText: string, newText: string): TurnReviewHunk => ({
  id: 'h1',
  oldText,
  newText,
  oldStartLine: 1,
  newStartLine: 1,
  startLine: 1,
  endLine: 2,
});

/**
 * The `read` callback supplies the tool's result and is also the moment at which a test can change
 * things in the middle of an expansion.
 */
async function startWithChanges(read: (path: string) => Partial<ToolUseResult> = () => ({})) {
  const readFiles = new Set<string>();
  // The text holds the fence's own closing tag, to show that file text cannot end the block. The
  // review below looks at this object on each call, so a later assignment shows up in the next
  // review.
  const changes = { text: 'new </turn-file-context> text\n' };
  const deps: Partial<ConversationLoopDeps> = {
    ...fakeTools({
      read_file: async ({ input }) => {
        // Noted before `read` decides, so even a failed read leaves evidence. The denied case
        // therefore rests on the tool's result, not on a missing hash.
        readFiles.add(String(input.path));
        return read(String(input.path));
      },
    }),
    // The ids and the folder are echoed from the call, so two reviews of the same turn differ only
    // when `changes.text` does.
    reviewTurnChanges: async (sessionId, turnId, scope) => {
      const file = { path: 'a.ts', bytes: 1, lineCount: 2, added: 1, removed: 1, operation: 'modify' } as const;
      const hunks = [hunkOf('old text\n', changes.text)];
      const files = [{ ...file, countsKnown: true, referenceable: true, hunks }];
      return { ok: true, review: { sessionId, turnId, workspaceRoot: scope().cwd, files } };
    },
    fileReadEvidence: {
      // Evidence is not kept per path here: clearing drops all of it, and one read file is enough
      // for a hash.
      clear: async () => readFiles.clear(),
      get: async () => (readFiles.size > 0 ? { sha256: 'x' } : undefined),
    },
  };
  const chat = await startChat({ text: 'Changed.' }, { deps });
  chat.loop.sessionProjectRoot = chat.home;
  // The tool's read is faked, but the identity check calls `stat`, so a.ts has to exist on disk.
  writeFileSync(join(chat.home, 'a.ts'), changes.text);
  // This turn supplies the user message whose id the markers must carry.
  await chat.loop.runTurn('Change it', {}, undefined, { inputOrigin: 'user-keyboard' });
  const turnId = latestTurnId(chat.loop.getHistory().getMessages())!;
  // Fields in `more` win over the valid ones, so a test can spoil just one of them.
  const marker = (more: object = {}) =>
    formatFileReference(1, { path: 'a.ts', startLine: 1, endLine: 2, turnId, hunkId: 'h1', ...more });
  return { chat, marker, changes };
}

test('a pointer into the latest changes brings them along, fenced, and the user sees what they wrote', async () => {
  const { chat, marker } = await startWithChanges();
  await using _chat = chat;
  const input = `Why ${marker()}?`;
  const expanded = await expandFileReferences(chat.loop, input, 'user-keyboard');
  assert.equal(expanded.displayText, input);
  // The dot matches no line break, so a match also proves that the JSON stands on one line and
  // that the fence ends the input.
  const [, json] = /<turn-file-context[^>]*>\n(.*)\n<\/turn-file-context>$/.exec(expanded.input)!;
  const { references } = JSON.parse(json!) as { references: { before: string; after: string }[] };
  assert.partialDeepStrictEqual(references, [{ path: 'a.ts', before: 'old text\n', truncated: false }]);
  // Parsing gives the file text back unchanged, while the raw input holds the closing tag once:
  // inside the JSON it is written `<\/`, which means the same to a parser.
  assert.equal(references[0]!.after, 'new </turn-file-context> text\n');
  assert.equal(expanded.input.match(/<\/turn-file-context>/g)?.length, 1);
  // Without a marker the origin does not matter, and no `displayText` comes back.
  assert.deepEqual(await expandFileReferences(chat.loop, 'Nothing', 'surface-user'), { input: 'Nothing' });
});

test('a pointer that no longer holds, or that nobody may follow, stops the message', async () => {
  const { chat, marker } = await startWithChanges();
  await using _chat = chat;
  const { loop } = chat;
  const code = (code: string) => ({ code: `file-reference-${code}` });
  await assert.rejects(expandFileReferences(loop, marker(), 'surface-user'), code('origin-restricted'));
  await assert.rejects(expandFileReferences(loop, marker({ turnId: 'before' }), 'queue-auto'), code('stale'));
  await assert.rejects(expandFileReferences(loop, marker({ endLine: 9 }), 'queue-auto'), code('stale'));
});

for (const [name, during, error] of [
  ['nobody allows the read', () => ({ is_error: true }), 'read-denied'],
  ['the file is another one now', 'replace', 'read-unverified'],
  ['the change is another one now', 'change', 'stale'],
] as const) {
  test(`while a file is read everything can change: ${name}`, async () => {
    // Runs inside the read tool: after the first review and the first `stat`, but before the
    // checks that follow the read.
    const started = await startWithChanges(() => {
      const file = join(started.chat.home, 'a.ts');
      if (during === 'change') started.changes.text = 'newer text\n';
      if (during === 'replace') {
        // Renaming puts another file at the same path, where writing to a.ts would have kept the
        // old one.
        writeFileSync(`${file}.new`, 'x');
        renameSync(`${file}.new`, file);
      }
      return typeof during === 'function' ? during() : {};
    });
    await using chat = started.chat;
    const expansion = expandFileReferences(chat.loop, started.marker(), 'user-keyboard');
    await assert.rejects(expansion, { code: `file-reference-${error}` });
  });
}

test('long changes are cut to their room, at whole characters', () => {
  const reference = { path: 'a.ts', startLine: 1, endLine: 2, turnId: 't' };
  const budget = excerptBudget(8);
  // One side is a single long line of escaped quotes and surrogate pairs, the other has many lines
  // in which each `</` grows by a backslash. Both the line limit and the character budget come
  // into play.
  const excerpt = buildExcerpt(reference, [hunkOf('"😀'.repeat(9_000), '</x>\n'.repeat(900))], budget);
  assert.equal(excerpt.truncated, true);
  // A cut through the middle of an emoji would leave a lone surrogate, and the text would not be
  // well formed.
  assert.ok(excerpt.before.isWellFormed() && excerpt.before !== '' && excerpt.after !== '');
  const block = contextBlock(Array.from({ length: 8 }, () => excerpt));
  assert.ok(block.length <= FILE_REFERENCE_LIMITS.maxContextChars, String(block.length));
  // With both sides empty the reference alone needs more than 10 characters, and nothing is left
  // to cut.
  assert.throws(() => buildExcerpt(reference, [hunkOf('', '')], 10), { code: 'file-reference-too-large' });
});

/**
 * This marker takes number 1. The cases add marks that repeat it, clash with it or stand inside a
 * pasted text, where they do not count.
 */
const reference = formatFileReference(1, { path: 'a', startLine: 1, endLine: 1, turnId: 't' });
for (const [name, text, error] of [
  ['a number for the same file', `${reference} [File #1]`, undefined],
  ['a number for two things', `${reference} [Image #1]`, 'file-reference-invalid'],
  [
    'a pasted text with a taken number',
    `${reference}\n----- Pasted text #1 (2 lines) -----\n[Image #1]`,
    'file-reference-invalid',
  ],
  ['marks inside a pasted text', `${reference}\n----- Pasted text #2 (2 lines) -----\n[Image #1]`, undefined],
  ['the number zero', `${reference} [Pasted text #0 +3 lines]`, 'file-reference-invalid'],
  ['too many marks', reference + '[File #1]'.repeat(257), 'file-reference-too-large'],
] as const) {
  test(`each attachment has a number of its own: ${name}`, () => {
    const check = () => checkAttachmentSlots(text, parseFileReferences(text), []);
    if (error) assert.throws(check, { code: error });
    else check();
  });
}

test('a turn is named by the message that began it, not by what joined it', () => {
  const user = (messageId: string, meta = {}) =>
    ({ role: 'user', content: 'x', meta: { messageId, ...meta } }) as const;
  const called = { role: 'assistant', content: '', meta: { messageId: 'a' } } as const;
  // Tool results are skipped in the search for the previous row, so `called` still decides whether
  // the turn is open.
  const result = { role: 'tool_result', toolUseId: 't', content: '' } as const;
  const ended = { ...called, meta: { messageId: 'a', turnSummary: {} as never } };
  // After `called`, message 2 joins turn 1, as that answer has no summary yet. After `ended`,
  // message 3 begins a turn of its own, and so does a user row right after another user row.
  for (const [rows, id] of [
    [[], undefined],
    [[user('1'), user('2', { subAgentReport: {} })], '1'],
    [[user('1'), called, result, user('2')], '1'],
    [[user('1'), called, result, user('2'), ended, user('3')], '3'],
    [[user('1'), user('2')], '2'],
  ] as const) {
    assert.equal(latestTurnId(rows), id);
  }
});
