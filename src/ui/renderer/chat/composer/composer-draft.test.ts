/*
 * Checks how a draft's text and its attachments stay in step through typing, attaching and
 * sending, and how tokens expand into the message. The cases run without a DOM: no field is bound
 * to a ComposerDraft here, so its insertions go to the pending caret position or else to the end
 * of the text. Fixture files are plain objects that tokens find by number, and a marker made by
 * expandDraft itself stands for text that was already sent.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseFileReferences } from '../../../../shared/file-references.ts';
import { type ComposerAttachment, type FileAttachment, pasteAttachment } from './composer-attachment.ts';
import { ComposerDraft } from './composer-draft.ts';
import { expandDraft } from './expand-draft.ts';
import { tokenBefore } from './inline-tokens.ts';
import { belongsInAttachment, clipPastedText, MAX_PASTED_CHARS } from './pasted-text.ts';

/**
 * The number also goes into id, path and name, so fixtures differ; `more` is spread last and
 * overrides them.
 */
const file = (n: number, more: Partial<FileAttachment> = {}): FileAttachment => {
  return {
    kind: 'file',
    id: `file-1-${n}`,
    n,
    path: `/home/u/${n}.txt`,
    name: `${n}.txt`,
    ext: '.txt',
    bytes: 1,
    ...more,
  };
};
const location = { startLine: 3, endLine: 7, turnId: 't-1', hunkId: 'h1' };
const marked = file(1, { path: 'src/a.ts', reference: true, location });
const marker = expandDraft('[File #1]', [marked]);

test('a draft expands once: nothing that a token brings in is read as a token', () => {
  // The first paste names two attachments that exist, so a second pass over the result would
  // expand them. `$&` would turn into the matched token if the paste were used as a replacement
  // string.
  const pastes = [pasteAttachment(1, 'see [Pasted text #2 +1 lines] and [File #3], $& too'), pasteAttachment(2, 'two')];
  const message = expandDraft('[Pasted text #1 +1 lines] [Pasted text #2]', [...pastes, file(3)]);
  assert.equal(
    message,
    '\n\n----- Pasted text #1 (1 lines) -----\nsee [Pasted text #2 +1 lines] and [File #3], $& too\n----- end Pasted text #1 -----\n\n' +
      ' \n\n----- Pasted text #2 (1 lines) -----\ntwo\n----- end Pasted text #2 -----\n\n',
  );
  // The pasted marker comes first and the written token last, so lastIndexOf points at the one
  // reference that counts.
  const withMarker = expandDraft(`[Pasted text #2 +1 lines] [File #1]`, [marked, pasteAttachment(2, marker)]);
  assert.deepEqual(
    parseFileReferences(withMarker).map(({ start }) => start),
    [withMarker.lastIndexOf('[File #1')],
  );
});

for (const [name, draft, attachments, message] of [
  ['a file becomes a mention of its path', 'read [File #2]', [file(2)], 'read [File #2 — path: /home/u/2.txt]'],
  ['a token of nothing stays', 'read [File #2] [Image #1]', [file(3)], 'read [File #2] [Image #1]'],
  ['a marker from an earlier message stays', marker, [file(1)], marker],
  [
    'a broken marker leaves the files alone',
    '[File #9 — path: "x [File #2]',
    [file(2)],
    '[File #9 — path: "x [File #2]',
  ],
  [
    'text pasted in an earlier message stays',
    '----- Pasted text #4 (1 lines) -----\n[File #2]\n----- end Pasted text #4 -----',
    [file(2)],
    '----- Pasted text #4 (1 lines) -----\n[File #2]\n----- end Pasted text #4 -----',
  ],
] as const) {
  test(`expanding: ${name}`, () =>
    assert.equal(expandDraft(draft, attachments as readonly ComposerAttachment[]), message));
}

// In the first text the token spans 4 to 14: a caret at 14 deletes it, one at 15 stands behind the
// space, one at 4 before the token. In the fourth row the caret is inside the token, which still
// goes whole.
for (const [text, caret, deleted] of [
  ['see [Image #1] now', 14, '[Image #1]'],
  ['see [Image #1] now', 15, undefined],
  ['see [Image #1] now', 4, undefined],
  ['[Pasted text #12 +3 lines]', 9, '[Pasted text #12 +3 lines]'],
  ['[Image] [Image #x]', 7, undefined],
] as const) {
  test(`Backspace at ${caret} of "${text}" takes ${deleted ?? 'one character'}`, () => {
    const token = tokenBefore(text, caret);
    assert.equal(token && text.slice(token.start, token.end), deleted);
  });
}

test('an attachment follows its token, out of the draft and back, and never exceeds the limit', () => {
  const draft = new ComposerDraft();
  const shown = () => draft.getSnapshot().attachments.map(({ n }) => n);
  const add = (count: number) => draft.attach(Array.from({ length: count }, () => file(draft.nextNumber()))).length;
  assert.equal(add(3), 3);
  const text = draft.getSnapshot().text;
  draft.type(text.replace('[File #2]', ''));
  assert.deepEqual(shown(), [1, 3]);
  draft.type(`[File #2] ${draft.getSnapshot().text}`);
  assert.deepEqual(shown(), [1, 2, 3]);
  // A fresh object works because removal looks for the token, not for this instance.
  draft.remove(file(2));
  assert.equal(add(4), 3); // one of the four finds no room, and the removed one gives up its place
  assert.deepEqual(shown(), [1, 3, 4, 5, 6]);
  // Two present and three added fill the limit of five, so the data of number 2 was dropped and
  // its token brings nothing back.
  draft.type(`${draft.getSnapshot().text}[File #2]`);
  assert.deepEqual(shown(), [1, 3, 4, 5, 6]);
});

test('a sent draft leaves only when it arrived, and what was written meanwhile stays', () => {
  const draft = new ComposerDraft();
  draft.type('first');
  const refused = draft.handOver()!;
  assert.equal(draft.handOver(), undefined);
  refused.refuse();
  assert.deepEqual(draft.getSnapshot(), { text: 'first', caret: 5, attachments: [], sending: false });

  draft.attach([file(draft.nextNumber())]);
  const accepted = draft.handOver()!;
  // The sent text is still there as a prefix; accepting cuts it off and moves the caret back by
  // its length.
  draft.type(`${accepted.text}and then`);
  accepted.accept();
  assert.deepEqual(draft.getSnapshot(), { text: 'and then', caret: 8, attachments: [], sending: false });
  const rewritten = draft.handOver()!;
  // Now the sent text is no prefix any more, so accepting removes nothing.
  draft.type('something else');
  rewritten.accept();
  assert.equal(draft.getSnapshot().text, 'something else');
});

test('while an input method composes, nothing else touches the text', () => {
  const draft = new ComposerDraft();
  draft.type('안녕');
  const sent = draft.handOver()!;
  draft.beginComposition();
  draft.type('안녕ㅎ');
  sent.accept();
  assert.equal(draft.attach([file(draft.nextNumber())]).length, 1);
  // The token still waits, but the accepted file already takes one of the five places.
  assert.equal(draft.room(), 4);
  draft.type('안녕하');
  assert.equal(draft.getSnapshot().text, '안녕하');
  draft.endComposition();
  // The waiting changes ran in order: 안녕 went, leaving 하 with the caret at 1, and the token was
  // inserted there.
  assert.equal(draft.getSnapshot().text, '하[File #1] ');
});

test('numbers avoid those of a text that came from an earlier message', () => {
  const draft = new ComposerDraft();
  draft.setText(`${marker} [Image #4]`);
  // The marker holds 1 and the image 4, so 5 comes next; 6 follows although no token with 5 was
  // written.
  assert.deepEqual([draft.nextNumber(), draft.nextNumber()], [5, 6]);
});

test('long text keeps its start and more of its end, and says how much is missing', () => {
  const whole = 'a'.repeat(MAX_PASTED_CHARS);
  assert.equal(clipPastedText(whole), whole);
  // An emoji takes two UTF-16 units, so this is two over the limit, and a cut inside a pair would
  // fail isWellFormed.
  const long = '😀'.repeat(MAX_PASTED_CHARS / 2 + 1);
  const clipped = clipPastedText(long);
  const { index, 0: line, 1: omitted } = /\n\[… (\d+) characters omitted …\]\n/.exec(clipped)!;
  assert.ok(clipped.length <= MAX_PASTED_CHARS && clipped.isWellFormed() && index < clipped.length / 3);
  assert.equal(clipped.length - line.length + Number(omitted), long.length);
});

for (const [name, text, apart] of [
  ['a sentence', 'Please fix the lock.', false],
  ['a long text', 'x'.repeat(2001), true],
  ['many lines', '\n'.repeat(20), true],
  ['what looks like a token', 'see [File #1]', true],
  ['what looks like a marker', marker, true],
] as const) {
  test(`${name} is ${apart ? 'attached' : 'inserted'} when pasted`, () =>
    assert.equal(belongsInAttachment(text), apart));
}
