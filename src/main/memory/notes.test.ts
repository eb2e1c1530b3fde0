/*
 * Runs the memory manager from the fixture against real files and checks what callers and users
 * can see: returned entries, the index, the history and the files themselves. Each test that needs
 * a manager starts its own, so their order does not matter. The last test needs none, as it calls
 * the rendering and parsing functions directly.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startMemory } from './memory.fixture.ts';
import { parseMemoryNote, renderMemoryNote } from './note-format.ts';
import { createMemoryMetadata } from './note-metadata.ts';
import { MEMORY_LIMITS } from './note-rules.ts';

const here = { projectRoot: '/work/here', projectName: 'here' };

// One note goes through its whole life here, beside a second with the same title in a project.
// Later steps build on earlier ones, so their order counts.
test('a note is saved, found, written anew under the same title, changed, and forgotten with all it ever said', async (t) => {
  const { home, memoryManager: memory } = startMemory(t);
  const first = await memory.saveMemory('Editor [main]', 'Uses tabs.', {}, 'user', { sessionId: 's1' });
  const again = await memory.saveMemory('Editor [main]', 'Uses spaces.', {}, 'user');
  // The same title in another scope makes a new note instead of updating the global one.
  const inProject = await memory.saveMemory('Editor [main]', 'Here, tabs.', here, 'user');
  assert.deepEqual([first.op, again.op, inProject.op], ['created', 'updated', 'created']);
  assert.equal(again.entry.filename, first.entry.filename);
  assert.equal(again.entry.id, first.entry.id);
  assert.match(again.priorContent!, /Uses tabs\./);
  // The square brackets of the title would break the Markdown link. The opening one turns into a
  // space next to the one already there, hence two spaces, and the closing one leaves no trace.
  assert.match(memory.memoryIndex, /^- \[Editor {2}main\]\(\.\/editor-main-.*\.md\) — Uses spaces\.$/m);
  // The index takes in the global note but not that of the project.
  assert.doesNotMatch(memory.memoryIndex, /Here, tabs/);
  // Reading with a project gives its own notes and the global ones. The last line of each content
  // is the body without its heading.
  assert.deepEqual(
    memory
      .listMemoryEntries(here)
      .map(({ content }) => content.trim().split('\n').at(-1)!)
      .toSorted(),
    ['Here, tabs.', 'Uses spaces.'],
  );

  const id = inProject.entry.id!;
  const update = { source: 'assistant', scope: 'global' } as const;
  // The id is right, but the options name no project, so the project's note is not found.
  await assert.rejects(memory.updateMemoryById(id, 'Editor', 'x', update, 'assistant'), /memory not found/);
  // The scope "global" would move the note to where the first one already holds this title.
  await assert.rejects(
    memory.updateMemoryById(id, 'Editor [main]', 'x', { ...here, ...update }, 'assistant'),
    /title-conflict/,
  );
  // With a free title the move succeeds, and the note now shows up in the index. Its file keeps
  // the old name although the title is new.
  const moved = await memory.updateMemoryById(id, 'Indentation', 'Tabs.', { ...here, ...update }, 'assistant');
  assert.equal(moved.entry.filename, inProject.entry.filename);
  assert.match(memory.memoryIndex, /\[Indentation\]/);

  // No project is needed any more to reach the note, since it has become global.
  const history = await memory.getMemoryHistory(id, {});
  // The entry for the creation carries no text; the update holds the body before and after,
  // without the heading.
  assert.deepEqual(
    history.entries.map(({ op, before, after }) => [op, before, after]),
    [
      ['created', undefined, undefined],
      ['updated', 'Here, tabs.', 'Tabs.'],
    ],
  );
  const { priorContent } = await memory.deleteMemoryById(id, {}, 'user');
  assert.match(priorContent!, /Tabs\./);
  assert.doesNotMatch(memory.memoryIndex, /Indentation/);
  // The deletion itself stays on record, but the earlier texts and the title are gone from the
  // history file.
  const left = readFileSync(join(home, 'memories/memory-history.jsonl'), 'utf8');
  assert.doesNotMatch(left, /Here, tabs|Indentation/);
  assert.match(left, /"op":"deleted"/);
});

test('what may be written can be read back, and nothing else may be written', async (t) => {
  const { memoryManager: memory } = startMemory(t);
  // Both parts are at their limit with characters of three bytes each: 8,120 × 3 = 24,360 bytes,
  // which must still fit below managedNoteBytes together with the metadata.
  const longest = await memory.saveMemory('제'.repeat(120), '목'.repeat(MEMORY_LIMITS.contentChars), here, 'user');
  assert.equal(memory.listMemoryEntries(here)[0]?.id, longest.entry.id);
  // Each row breaks one rule. The marker is in capitals because the check ignores case, and the
  // 121 letters are one more than a title may have.
  for (const [title, content, message] of [
    ['', 'x', /title and content are required/],
    ['t'.repeat(121), 'x', /title exceeds 120 characters/],
    ['a\nb', 'x', /unsafe-text: title must be a single-line label/],
    ['t', 'a\u202Eb', /unsafe-text: zero-width and bidi/],
    ['t', 'a \u{E0041} b', /unsafe-text: zero-width and bidi/],
    ['t', '<!-- QOR:kind=memory -->', /unsafe-text: the qor marker namespace/],
  ] as const) {
    await assert.rejects(memory.saveMemory(title, content, {}, 'user'), message);
  }
  // An automatic capture demands the source "capture", but no source is given below, so it falls
  // back to "user" and the two disagree.
  const capture = { v: 1, method: 'llm-refined', trigger: 'automatic', sourceDigest: 'a'.repeat(64) } as const;
  const asUser = { capture: { ...capture, capturedAt: new Date().toISOString() } };
  await assert.rejects(memory.saveMemory('t', 'x', asUser, 'user'), /capture provenance does not match/);
  // Only the longest note is there: the refused ones left nothing behind.
  assert.equal(memory.listMemoryEntries(here).length, 1);
});

test('the files of the user are read as they are, damaged notes are left alone', async (t) => {
  const { home, memoryManager: memory } = startMemory(t);
  const { entry } = await memory.saveMemory('Own', 'text', {}, 'user');
  const folder = join(home, 'memories');
  const own = readFileSync(join(folder, entry.filename), 'utf8');
  // The first line names the kind, the second holds the metadata.
  const metaLine = own.split('\n')[1]!;
  // A directory with the ending of a note must not upset the listing.
  mkdirSync(join(folder, 'folder.md'));
  // In turn: a plain text, an old project line behind a byte order mark and with CRLF, a doubled
  // metadata line, an unknown marker, and a note pushed over the byte limit by its padding alone.
  for (const [name, text] of [
    ['mine.md', 'just text'],
    ['legacy.md', '\uFEFF<!-- qor:project-root=/work/here -->\r\n# Old\r\nbody'],
    ['twice.md', `${metaLine}\n${own}`],
    ['unknown.md', '<!-- qor:else -->\n# T\n\nx'],
    ['huge.md', `${own}${'x'.repeat(MEMORY_LIMITS.managedNoteBytes)}`],
  ] as const) {
    writeFileSync(join(folder, name), text);
  }
  const names = (scope?: object) =>
    memory
      .listMemoryEntries(scope)
      .map(({ filename }) => filename)
      .toSorted();
  assert.deepEqual(names(), [entry.filename]);
  // The plain text belongs to no project and appears because includeUnscoped is set; the old note
  // appears through the root in its marker line. Damaged and oversized files stay out of both
  // lists.
  assert.deepEqual(names({ ...here, includeUnscoped: true }), ['legacy.md', 'mine.md', entry.filename]);
  // The damaged notes are refused for their content, the last three for their name alone.
  for (const [name, message] of [
    ['unknown.md', /invalid memory metadata/],
    ['huge.md', /managed memory file exceeds/],
    ['mine.md', /does not belong to the selected scope/],
    ['../mine.md', /invalid memory filename/],
    ['mine.txt', /invalid memory filename/],
    ['MEMORY.md', /is an index file/],
  ] as const) {
    await assert.rejects(memory.deleteMemory(name, {}, 'user'), message);
  }
  // Deleting a note that does not exist is no error; there is just no prior content.
  assert.deepEqual(await memory.deleteMemory('gone.md', {}, 'user'), { priorContent: null });
  assert.equal(readdirSync(folder).includes('unknown.md'), true);
});

test('what was learned by the way is added to what somebody said themselves', async (t) => {
  const { memoryManager: memory } = startMemory(t);
  await memory.saveMemory('Tea', 'Green, no sugar.', {}, 'user');
  const capture = {
    v: 1,
    method: 'llm-refined',
    trigger: 'automatic',
    sourceDigest: 'a'.repeat(64),
    capturedAt: new Date().toISOString(),
  } as const;
  // The title is taken by the user's own note, so the new sentence goes below the old one instead
  // of replacing it, and the source remains "user".
  const learned = await memory.saveMemory('Tea', 'Never after noon.', { source: 'capture', capture }, 'capture');
  assert.equal(learned.entry.content, '# Tea\n\nGreen, no sugar.\n\nNever after noon.');
  assert.equal(learned.entry.source, 'user');
});

test('a change is taken back only while nobody has touched the note since', async (t) => {
  const { memoryManager: memory } = startMemory(t);
  const created = await memory.saveMemory('A', 'one', {}, 'user');
  const { filename } = created.entry;
  const updated = await memory.saveMemory('A', 'two', {}, 'user');
  // This digest belongs to the text "one", but the file says "two" by now.
  assert.equal(await memory.deleteMemoryIfUnchanged(filename, created.fileDigest, 'user'), 'changed');
  const restore = () => memory.restoreMemoryIfUnchanged(filename, updated.fileDigest, updated.priorContent!, 'user');
  assert.equal(await restore(), 'restored');
  // The first restore brought "one" back, so the digest of "two" no longer fits and a repeat does
  // nothing.
  assert.equal(await restore(), 'changed');
  assert.match(memory.memoryIndex, /— one$/m);

  const { priorContent } = await memory.deleteMemory(filename, {}, 'user');
  // A new note now holds the title, which blocks the deleted one until it is gone itself.
  const other = await memory.saveMemory('A', 'new', {}, 'user');
  assert.equal(await memory.restoreDeletedMemory(filename, priorContent!, 'user'), 'changed');
  assert.equal(await memory.deleteMemoryIfUnchanged(other.entry.filename, other.fileDigest, 'user'), 'deleted');
  assert.equal(await memory.restoreDeletedMemory(filename, priorContent!, 'user'), 'restored');
  // The restored note has its first id again, not a new one.
  assert.deepEqual(
    memory.listMemoryEntries().map(({ title, id }) => [title, id]),
    [['A', created.entry.id]],
  );
  await assert.rejects(memory.restoreDeletedMemory('x.md', 'no note', 'user'), /not a managed memory/);
});

test('what the user writes into the index stays there', async (t) => {
  const { home, memoryManager: memory } = startMemory(t);
  // An empty section adds no line, and a second call appends to what is there.
  await memory.addToMemoryIndexSections({ urgentMemory: 'Call Ann', references: '' });
  await memory.addToMemoryIndexSections({ urgentMemory: 'Call Bob', references: 'The wiki' });
  const { entry } = await memory.saveMemory('Note', 'text', {}, 'user');
  // This link points to the same file as the entry under Saved Memories. Saving the note again
  // must rewrite the entry and leave the user's line alone.
  const link = `See [this](./${entry.filename}) first`;
  await memory.addToMemoryIndexSections({ urgentMemory: '', references: link });
  await memory.saveMemory('Note', 'other', {}, 'user');
  assert.equal(
    memory.memoryIndex,
    `# Qor Memory Index\n\n## Urgent Memory\n\nCall Ann\nCall Bob\n\n## References\n\nThe wiki\n${link}\n\n## Saved Memories\n\n- [Note](./${entry.filename}) — other\n`,
  );
  // The index is replaced only if the caller passes the text that it has at present.
  assert.equal(await memory.updateMemoryIndexIfUnchanged('something else', ''), false);
  assert.equal(await memory.updateMemoryIndexIfUnchanged(memory.memoryIndex, '# Mine\n'), true);
  // The user's index has no entry for the note any more, so deleting the note must not alter it.
  await memory.deleteMemory(entry.filename, {}, 'user');
  assert.equal(readFileSync(join(home, 'memories/MEMORY.md'), 'utf8'), '# Mine\n');
});

test('a note comes back from its file as it was written', () => {
  const metadata = createMemoryMetadata({ ...here, pinned: true, expiresAt: '2030-01-01T00:00:00Z' });
  // The comment in the body survives because the parser stops looking for markers at the heading,
  // the first line that is not one.
  const note = parseMemoryNote(renderMemoryNote(metadata, 'Title', 'Body\n\n<!-- not ours -->'));
  assert.deepEqual(note, {
    isValid: true,
    isMarked: true,
    project: {},
    metadata,
    content: '# Title\n\nBody\n\n<!-- not ours -->\n',
  });
});
