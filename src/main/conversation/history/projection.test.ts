/*
 * Checks how marked tool results become stubs on their way to a provider, and which rows get a
 * mark in the first place. The first tests send whole histories through the projection, a table
 * then inspects single stubs, and the last tests run the marking functions. Several of them
 * compare array identity, because a history that needs no change has to come back as the same
 * list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ChatMessage, ToolResultMessage } from '../../../shared/chat-message.ts';
import { estimateTokens } from '../../../shared/models/token-estimate.ts';
import { applyToolResultStubs, projectHistoryForProvider } from './projection.ts';
import { markOversizedToolResult, markStaleToolResults } from './request-compaction.ts';
import { buildToolResultStub } from './tool-result-stub.ts';

const result = (content: string, rest: Partial<ToolResultMessage> = {}): ToolResultMessage => ({
  role: 'tool_result',
  toolUseId: 't1',
  toolName: 'bash',
  content,
  ...rest,
});
/**
 * The figures fit the 20,000 letters used below: one byte for each letter. Where the text is null,
 * the stub shows this byte count as originalChars too.
 */
const truncated = { originalLines: 100, originalTokens: 5_000, originalBytes: 20_000, trimmedAt: 'now' };
/**
 * Satisfies the rules for a partial capture: a known reason, a digest, and 10 captured bytes out
 * of 20 observed. Raising capturedBytes to 99, as a case below does, puts it above observedBytes
 * and makes the reference invalid.
 */
const capture = {
  version: 1,
  captureId: '0b9d6c1e-1111-4222-8333-444455556666',
  status: 'partial',
  reason: 'interrupted',
  capturedBytes: 10,
  observedBytes: 20,
  capturedChars: 10,
  sha256: 'a'.repeat(64),
} as const;

test('a history without marked tool results passes as the very same list', () => {
  // The meta on the user row must not count; only a tool result with a margin makes the function
  // copy the list.
  const rows: ChatMessage[] = [{ role: 'user', content: 'hi', meta: { messageId: 'm' } }, result('ok')];
  assert.equal(applyToolResultStubs(rows), rows);
});

test('a provider sees no reasoning text, no owner of a tool and nothing of the margin', () => {
  const call = { id: 't1', name: 'bash', input: { command: 'ls' } };
  const image = { data: 'AAAA', mimeType: 'image/png' };
  // The first tool result carries serializedStub and truncated together. The former wins, so its
  // content passes unchanged and its image stays, where a new stub would have replaced both.
  const projected = projectHistoryForProvider([
    { role: 'user', content: 'hi', meta: { displayText: 'secret' } },
    {
      role: 'assistant',
      content: 'so',
      thought: 'hm',
      thinkingBlocks: [{ thinking: 'hm', signature: 's' }],
      toolCalls: [{ ...call, source: 'plugin', pluginId: 'p' }],
    },
    result('[stub from disk]', { image, meta: { serializedStub: true, truncated } }),
    result('x'.repeat(500), { image, meta: { compactedAt: 'then' } }),
  ]);
  // The strict comparison also fails on a key that is present but undefined, so the projection has
  // to leave out an unset isError or toolName altogether.
  assert.deepEqual(projected.slice(0, 3), [
    { role: 'user', content: 'hi' },
    { role: 'assistant', content: 'so', toolCalls: [call] },
    result('[stub from disk]', { image }),
  ]);
  // A row with compactedAt alone is rebuilt from a few fields around its stub, which is how the
  // image gets lost here although nobody removed it from the row in memory.
  const old = projected[3] as ToolResultMessage;
  assert.match(old.content, /^\[tool_result stripped: tool=bash, originalChars=500\b[^\n]*\]$/);
  assert.equal(old.image, undefined);
});

// The stubs are built while this table is evaluated, so a throw in buildToolResultStub stops the
// whole file from loading instead of failing one test.
for (const [name, stub, expected] of [
  [
    'a long text',
    buildToolResultStub('t1', 'my tool', truncated, 'a'.repeat(20_000)),
    [
      /tool=my\?tool, toolUseId="t1", originalLines=100/,
      /<18400 chars omitted>/,
      /The verbatim result remains available\. Call read_tool_result_chunk/,
    ],
  ],
  [
    'a text that is not at hand',
    buildToolResultStub('t1', 'n'.repeat(200), { ...truncated, originalLines: -1, originalTokens: -1 }, null),
    [
      new RegExp(`tool=${'n'.repeat(127)}\\?,`),
      /originalLines=scan-skipped, originalTokens=scan-skipped, originalChars=20000, originalBytes=20000\. The/,
    ],
  ],
  [
    'a short text, whole',
    buildToolResultStub('t1', undefined, truncated, 'all of it'),
    [/tool=\?,/, /Preview of original output:\n<head>\nall of it\n<\/head> The/],
  ],
  [
    'a text that the store would not keep',
    buildToolResultStub('t1', 'bash', truncated, 'a', { artifactUnavailable: { maxBytes: 7 } }),
    [/storage cap \(7 bytes\)\.\]$/],
  ],
  [
    'a part of an output',
    buildToolResultStub('t1', 'bash', undefined, 'a', { outputArtifact: capture }),
    [/captureStatus=partial, .*reason=interrupted\./, /Preview of displayed output/, /not source completeness\.\]$/],
  ],
  [
    'a reference that does not hold',
    buildToolResultStub('t1', 'bash', truncated, 'a', { outputArtifact: { ...capture, capturedBytes: 99 } }),
    [/captureStatus=unavailable\./, /no artifact can be recovered\.\]$/],
  ],
] as const) {
  test(`the stub tells of ${name}`, () => {
    // Both limits hold for every case, whatever the length of the name or text. The tokens are
    // counted on the JSON form, where each line break and quote takes an extra character.
    assert.ok(stub.length <= 3_000 && estimateTokens(JSON.stringify(stub)) < 2_000, `${stub.length} characters`);
    for (const pattern of expected) assert.match(stub, pattern);
  });
}

test('a stub needs something to tell', () => {
  // Neither truncation figures nor a capture are given here, which leaves the stub without a
  // subject.
  assert.throws(() => buildToolResultStub('t1', 'bash', undefined, 'a'), /requires truncation metadata/);
});

test('old results are marked once, recent and small ones never, and an image always counts', () => {
  const image = { data: 'A'.repeat(40), mimeType: 'image/png' };
  // With one recent result preserved, the first five of these six are candidates. The 199 letters
  // fall one short of the default threshold of 200, so the second row stays and the third
  // qualifies only through its image.
  const rows: ChatMessage[] = [
    result('x'.repeat(1_000)),
    result('x'.repeat(199)),
    result('x'.repeat(199), { image }),
    result('x'.repeat(1_000), { toolName: 'skill_load' }),
    result('x'.repeat(1_000), { meta: { compactedAt: 'before' } }),
    result('x'.repeat(1_000)),
  ];
  const { messages, result: summary } = markStaleToolResults(rows, { preserveRecentToolResults: 1 });
  const marks = messages.map((row) => (row.role === 'tool_result' ? row.meta?.compactedAt : undefined));
  // The fifth entry is true because of the mark it came with, which is why markedCount is 2 and
  // not 3.
  assert.deepEqual(
    marks.map((mark) => mark !== undefined),
    [true, false, true, false, true, false],
  );
  assert.equal(marks[4], 'before');
  assert.equal((messages[2] as ToolResultMessage).image, undefined);
  assert.equal(summary.markedCount, 2);
  // Counts the first row's 1,000 characters less its stub, plus the 40 characters of image data
  // from the third row.
  assert.ok(summary.freedCharsOnSerialize > 900);
  // Six results less six preserved leaves none to change, and the caller gets its own array back.
  assert.equal(markStaleToolResults(rows, { preserveRecentToolResults: 6 }).messages, rows);
});

test('an oversized result keeps its text and loses its mark when it no longer is one', () => {
  // Marking only adds figures to meta. The stub is made later, in the projection, so the full text
  // has to survive here.
  const marked = markOversizedToolResult(result('a'.repeat(20_000))) as ToolResultMessage;
  assert.equal(marked.content.length, 20_000);
  assert.equal(marked.meta?.truncated?.originalBytes, 20_000);
  const skill = markOversizedToolResult(result('a'.repeat(20_000), { toolName: 'skill_load' })) as ToolResultMessage;
  assert.equal(skill.meta?.truncated, undefined, 'half of the instructions would be worse than none');
  // Without recompute, an existing truncated mark is returned as it is, even though the content
  // has shrunk to one letter.
  const short = markOversizedToolResult({ ...marked, content: 'a' }, { recompute: true }) as ToolResultMessage;
  assert.equal(short.meta?.truncated, undefined);
  // Version 2 fails the parser, so the reference is dropped and a flag takes its place; the short
  // text adds no other mark.
  const lost = markOversizedToolResult(result('a', { meta: { outputArtifact: { ...capture, version: 2 } as never } }));
  assert.deepEqual(lost.meta, { outputArtifactUnavailable: true });
});
