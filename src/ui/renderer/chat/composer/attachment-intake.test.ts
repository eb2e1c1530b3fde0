/*
 * Exercises how picked files, drops and pasted text or images become numbered attachments of a
 * draft, and then how the attachment policy judges a draft with an image. intakeOf wires a real
 * draft and intake to a faked bridge and writes notices and discarded images into one event list,
 * so a test can compare the numbers kept and the order of what was reported. The bridge object is
 * handed out as well, because some tests replace its methods to change things in the middle of a
 * read or a save.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AttachableFile } from '../../../../contract/types/attach.ts';
import { AttachmentIntake, type AttachmentRules, type IntakeNeeds } from './attachment-intake.ts';
import { composerAttachmentPolicy, type SubscriptionRuntimePolicy } from './attachment-policy.ts';
import { takePaste } from './clipboard-paste.ts';
import type { ImageAttachment } from './composer-attachment.ts';
import { ComposerDraft } from './composer-draft.ts';
import { MAX_PASTED_CHARS } from './pasted-text.ts';

/**
 * Only names ending in .png count as images here, which decides whether a file needs readImage.
 */
const fileNamed = (name: string): AttachableFile => {
  const isImage = name.endsWith('.png');
  return { path: `/home/u/${name}`, name, ext: name.slice(name.lastIndexOf('.')), bytes: 5, isImage };
};
/**
 * The 5 bytes matter: the budgets below are chosen so that this size fits or fails.
 */
const image = { dataUrl: 'data:image/png;base64,AA==', mimeType: 'image/png', width: 2, height: 2, bytes: 5 };

function intakeOf(picked: string[] = [], rules: Partial<AttachmentRules> = {}) {
  const draft = new ComposerDraft();
  const events: string[] = [];
  const all = { imagesEnabled: true, filesEnabled: true, ...rules };
  const attach: IntakeNeeds['bridge']['attach'] = {
    openFile: async () => ({ canceled: false, files: picked.map(fileNamed), rejected: [] }),
    // A path containing "broken" stands for an image that cannot be read.
    readImage: async (path) => (path.includes('broken') ? { ok: false, error: 'unreadable' } : { ok: true, ...image }),
    saveClipboardImage: async () => ({ ok: true, path: '/tmp/clip.png', ...image }),
    discardClipboardImage: async (path) => {
      events.push(`discarded ${path}`);
      return { ok: true };
    },
    redeemDrop: async () => ({ ok: true, files: picked.map(fileNamed) }),
  };
  const notices = {
    onAttachmentUnavailable: () => void events.push('unavailable'),
    onImageAttachmentLimitExceeded: () => void events.push('over budget'),
    onDropRejected: (count: number) => void events.push(`rejected ${count}`),
    onPastedTextClipped: ({ keptChars, totalChars }: { keptChars: number; totalChars: number }) =>
      void events.push(`kept ${keptChars <= MAX_PASTED_CHARS} of ${totalChars}`),
  };
  // Nine files stand for a drop with nothing attachable. Otherwise the first picked.length files
  // are accepted and the rest are returned as rejected.
  const drop = {
    prepareFileDrop: async (files: readonly File[]) =>
      files.length === 9
        ? { ok: false as const, error: 'nothing-attachable' }
        : { ok: true as const, token: 't', rejected: files.slice(picked.length).map(String) },
  };
  const intake = new AttachmentIntake({ draft, bridge: { attach, drop }, rules: all, notices });
  const numbers = () => draft.getSnapshot().attachments.map(({ n }) => n);
  return {
    draft,
    intake,
    events,
    numbers,
    attach,
    // Swaps the rules of a live intake, as a change of settings would, and keeps the same notices.
    change: (next: AttachmentRules) => intake.update({ rules: next, notices }),
  };
}

/**
 * Two images of 5 bytes pass the count and the size per image, but together make 10 against a
 * total of 9, so the second is refused.
 */
const budget = { maxCount: 2, maxBytesPerImage: 10, maxTotalBytes: 9 };
// Each row holds a name, the picked files, rule changes, the expected numbers and the expected
// events. A number spent on an image that then fails is not used again: after broken.png the
// others are 2 and 3. An image refused by the rules beforehand spends none, so b.txt is 1.
for (const [name, files, rules, numbers, events] of [
  ['five of six files', ['1', '2', '3', '4', '5', '6'], {}, [1, 2, 3, 4, 5], []],
  ['what can be read', ['broken.png', 'a.txt', 'b.png'], {}, [2, 3], []],
  ['files where images are not taken', ['a.png', 'b.txt'], { imagesEnabled: false }, [1], ['unavailable']],
  ['images within the budget', ['a.png', 'b.png', 'c.txt'], { imageAttachmentLimits: budget }, [1, 3], ['over budget']],
] as const) {
  test(`picking attaches ${name}`, async () => {
    const { intake, ...seen } = intakeOf([...files], rules);
    await intake.handleAttach();
    assert.deepEqual([seen.numbers(), seen.events], [numbers, events]);
  });
}

test('an image that is no longer taken once it was read is left out', async () => {
  const { intake, attach, change, numbers, events } = intakeOf(['a.png']);
  // The rules change while the read is pending, so the intake has to check them again afterwards
  // and not rely on its first check.
  attach.readImage = async () => {
    change({ imagesEnabled: false, filesEnabled: true });
    return { ok: true, ...image };
  };
  await intake.handleAttach();
  assert.deepEqual([numbers(), events], [[], ['unavailable']]);
  assert.equal(await intake.attachImage('AA=='), false);
});

test('a drop says how many things were not attached', async () => {
  // One file is picked, so a drop of three reports two rejected. With nine the preparation fails,
  // and the whole count is reported.
  const drop = async (count: number) => {
    const { intake, numbers, events } = intakeOf(['a.txt']);
    await intake.handleDropFiles(Array.from({ length: count }, () => new File([], 'x')));
    return [numbers(), events];
  };
  assert.deepEqual(await drop(3), [[1], ['rejected 2']]);
  assert.deepEqual(await drop(9), [[], ['rejected 9']]);
});

test('long text is clipped and said so; a full draft takes nothing and leaves no image behind', async () => {
  const { draft, intake, events, numbers } = intakeOf();
  // One character over the limit still attaches the text, but clipped. The event records whether
  // the kept length is within the limit, and the full length.
  assert.equal(intake.attachPastedText('x'.repeat(MAX_PASTED_CHARS + 1)), true);
  assert.deepEqual(events, [`kept true of ${MAX_PASTED_CHARS + 1}`]);
  // Brings the draft to four attachments, so the first image takes the fifth and last place.
  for (const text of ['2', '3', '4']) intake.attachPastedText(text);
  assert.equal(await intake.attachImage('AA=='), true);
  // There is no room left, so the image that was already saved to a file has to be discarded
  // again.
  assert.equal(await intake.attachImage('AA=='), false);
  assert.equal(intake.attachPastedText('7'), false);
  assert.deepEqual([numbers(), events.slice(1)], [[1, 2, 3, 4, 5], ['discarded /tmp/clip.png']]);
  assert.ok(draft.getSnapshot().text.endsWith('[Pasted text #4 +1 lines] [Image #5] '));
});

test('a pasted image finds no room only after it was saved: it is deleted again, and the user is told', async () => {
  const { draft, intake, events, attach } = intakeOf();
  const warnings: string[] = [];
  // Builds a minimal paste event. The result of takePaste tells whether it handled the paste
  // itself; false leaves the text to the ordinary paste.
  const paste = (text: string, file?: File, isPlain = false) =>
    takePaste(
      {
        clipboardData: {
          getData: () => text,
          items: (file ? [{ kind: 'file', type: file.type, getAsFile: () => file }] : []) as never,
        },
        isPlain,
        ownText: '',
      },
      { draft, attachments: intake, onWarning: (warning) => warnings.push(warning) },
    );
  const long = 'line\n'.repeat(50);
  // Short text is left alone, and so is long text when a plain paste was asked for.
  assert.deepEqual([paste('short'), paste(long, undefined, true)], [false, false]);
  // Takes four of the five places, leaving exactly one for the image.
  for (let count = 0; count < 4; count += 1) assert.equal(paste(long), true);

  const told = Promise.withResolvers<void>();
  attach.saveClipboardImage = async () => {
    paste(long); // the last place goes while the image is being saved
    return { ok: true, path: '/tmp/late.png', ...image };
  };
  attach.discardClipboardImage = async (path) => {
    events.push(`discarded ${path}`);
    // Waits one turn of the event loop, so that what follows the discard, such as the warning, has
    // run before the test goes on.
    setImmediate(told.resolve);
    return { ok: true };
  };
  // Completes inside readAsDataURL, so onload has to be assigned before that call.
  (globalThis as { FileReader?: unknown }).FileReader = class {
    result = image.dataUrl;
    onload = () => {};
    readAsDataURL = () => this.onload();
  };
  // Returns true at once, although saving the image and failing to place it happen later.
  assert.equal(paste('', new File(['x'], 'a.png', { type: 'image/png' })), true);
  await told.promise;
  assert.deepEqual(events, ['discarded /tmp/late.png']);
  // A paste into a full draft still counts as handled. It adds the second warning, which the
  // pattern below expects on its own line.
  assert.equal(paste(long), true);
  assert.match(warnings.join('\n'), /^The image was not attached.* 5 .*\n.* 5 attachments\. Remove one/);
});

const png: ImageAttachment = { kind: 'image', id: 'i', n: 1, path: '/a.png', ...image };
const runtime: SubscriptionRuntimePolicy = {
  chatUnavailable: false,
  chatPending: false,
  attachmentInputsReady: true,
  imagesEnabled: true,
  filesEnabled: true,
  subscriptionSelected: true,
};
// Each row gives the policy input besides the draft and only the result fields that matter for it.
// In the row with smaller images, the limit of 4 bytes is below the 5 of the image, so the draft
// is unsupported although images are enabled.
for (const [name, input, wanted] of [
  ['nothing known yet', { settingsLoaded: false }, { imagesEnabled: false, filesEnabled: false }],
  ['a provider being checked', { subscriptionPendingProvider: 'X' }, { runtimePending: true, filesEnabled: false }],
  [
    'a provider without images',
    { subscriptionImageAttachmentProvider: 'X' },
    { imagesEnabled: false, filesEnabled: true, draftHasUnsupportedAttachment: true },
  ],
  [
    'a runtime with room for smaller images',
    { subscriptionRuntimePolicy: { ...runtime, imageAttachmentLimits: { ...budget, maxBytesPerImage: 4 } } },
    { imagesEnabled: true, draftHasUnsupportedAttachment: true },
  ],
  ['a runtime that takes all', { subscriptionRuntimePolicy: runtime }, { draftHasUnsupportedAttachment: false }],
  [
    'a model that reads no images',
    { llmVendor: 'openai', llmModel: 'small', llmRouteModalities: { inputModalities: { input: ['text'] } } },
    { draftImagesRejectedByModel: true, draftHasUnsupportedAttachment: true },
  ],
] as const) {
  test(`a draft with an image and ${name}`, () => {
    const policy = composerAttachmentPolicy({ attachments: [png], ...input } as never);
    // Laying the wanted fields over the policy changes nothing only if they already match, so
    // fields not named in the row go unchecked.
    assert.deepEqual({ ...policy, ...wanted }, policy);
  });
}
