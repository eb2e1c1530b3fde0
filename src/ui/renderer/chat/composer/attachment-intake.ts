/*
 * Turns picked files, dropped files, pasted text, page captures, clipboard images, workspace
 * references and resources into numbered records and adds them to one draft. Picked files, drops
 * and page captures go through #commit, which reads them one after another and then applies the
 * type, budget and room rules to the whole batch. A clipboard image has a shorter path of its own,
 * and the remaining kinds are built and attached at once. All methods share #needs, whose rules
 * and notices can be swapped while a bridge call is pending, so the checks after an await read it
 * again.
 */
import type { QorDrop, QorNamespace } from '../../../../bridge/globals.ts';
import type { AttachableFile, AttachedImage } from '../../../../contract/types/attach.ts';
import type { FileReference } from '../../../../shared/file-references.ts';
import { type ImageAttachmentLimits, imageBudgetExcess } from './attachment-policy.ts';
import {
  type ComposerAttachment,
  type FileAttachment,
  type ImageAttachment,
  pasteAttachment,
  type ResourceAttachment,
} from './composer-attachment.ts';
import type { ComposerDraft } from './composer-draft.ts';
import { clipPastedText } from './pasted-text.ts';

// Every way into the attachments of a draft. What the model takes may change while a file is being read, so that is asked
// again before anything is added.
export interface AttachmentRules {
  imagesEnabled: boolean;
  filesEnabled: boolean;
  imageAttachmentLimits?: ImageAttachmentLimits | null | undefined;
}

export interface AttachmentNotices {
  onAttachmentUnavailable: () => void;
  onImageAttachmentLimitExceeded: () => void;
  /**
   * #takeDrop passes at least 1. It may call this twice for one drop: first for the files refused
   * in preparation, then for the rest if the token is not redeemed.
   */
  onDropRejected: (count: number) => void;
  onPastedTextClipped: (lengths: { keptChars: number; totalChars: number }) => void;
}

export interface AttachmentBridge {
  attach: Pick<
    QorNamespace['attach'],
    'openFile' | 'readImage' | 'saveClipboardImage' | 'discardClipboardImage' | 'redeemDrop'
  >;
  drop: Pick<QorDrop, 'prepareFileDrop'>;
}

export interface IntakeNeeds {
  draft: ComposerDraft;
  bridge: AttachmentBridge;
  rules: AttachmentRules;
  notices: AttachmentNotices;
}

export interface ClipboardImageOutcome {
  outcome: 'added' | 'not-saved' | 'unavailable' | 'over-budget' | 'full';
  /**
   * Filled from the bridge's answer when the save itself is refused; the other outcomes leave it
   * out.
   */
  error?: string;
}

export class AttachmentIntake {
  #needs: IntakeNeeds;

  constructor(needs: IntakeNeeds) {
    this.#needs = needs;
  }

  /** What the model takes changes with the model. */
  readonly update = (change: Pick<IntakeNeeds, 'rules' | 'notices'>): void => {
    // Replaces the object instead of writing into it: a method that took rules or notices into a
    // local before an await keeps the old ones, while one that reads this.#needs afterwards gets
    // the new ones.
    this.#needs = { ...this.#needs, ...change };
  };

  get imagesEnabled(): boolean {
    return this.#needs.rules.imagesEnabled;
  }

  readonly reportUnavailable = (): void => this.#needs.notices.onAttachmentUnavailable();

  /**
   * Both handlers go through logged, so their promises resolve even when a bridge call rejects,
   * and callers need no catch of their own.
   */
  readonly handleAttach = (): Promise<void> => logged(() => this.#pickFiles());
  readonly handleDropFiles = (files: readonly File[]): Promise<void> => logged(() => this.#takeDrop(files));

  async #pickFiles(): Promise<void> {
    const { canceled, files, rejected } = await this.#needs.bridge.attach.openFile();
    if (canceled) return;
    if (rejected.length > 0) console.warn('[qor] attachment rejected (deny-list):', rejected);
    await this.#commit(files);
  }

  async #takeDrop(files: readonly File[]): Promise<void> {
    if (files.length === 0) return;
    const { bridge, draft } = this.#needs;
    const { notices } = this.#needs;
    const prepared = await bridge.drop.prepareFileDrop(files);
    const listed = 'rejected' in prepared ? prepared.rejected?.length : undefined;
    // Without a list, a successful preparation counts as no refusals and a failed one as all
    // files: 3 files, no list and ok false give 3. An empty list gives 0, which ?? keeps.
    const rejected = listed ?? (prepared.ok ? 0 : files.length);
    if (!prepared.ok) {
      // A failed preparation with an empty list would report 0, so the count is raised to 1.
      notices.onDropRejected(Math.max(1, rejected));
      draft.focus();
      return;
    }
    if (rejected > 0) notices.onDropRejected(rejected);
    const redeemed = await bridge.attach.redeemDrop(prepared.token);
    if (redeemed.ok) {
      await this.#commit(redeemed.files);
      return;
    }
    console.warn('[qor] drop token refused:', redeemed.error);
    // Files already reported above are left out: of 5 dropped with 2 refused, 2 are reported there
    // and 3 here.
    if (files.length > rejected) notices.onDropRejected(files.length - rejected);
    draft.focus();
  }

  readonly attachPastedText = (text: string): boolean => {
    const { draft } = this.#needs;
    const kept = clipPastedText(text);
    // An empty answer from attach means that the paste did not go in; then neither the focus nor
    // the clipping notice follows.
    if (draft.attach([pasteAttachment(draft.nextNumber(), kept)]).length === 0) return false;
    draft.focus();
    if (kept !== text) this.#needs.notices.onPastedTextClipped({ keptChars: kept.length, totalChars: text.length });
    return true;
  };

  /** A picture of a page, as base64. */
  readonly attachImage = async (base64: string): Promise<boolean> => {
    const { bridge } = this.#needs;
    // Asked before saving, so that nothing is saved for a model without images; #commit asks
    // again, since the save takes time.
    if (!this.#needs.rules.imagesEnabled) {
      this.reportUnavailable();
      return false;
    }
    const saved = await bridge.attach.saveClipboardImage(base64);
    if (!saved.ok) return false;
    const { path, bytes } = saved;
    const isAdded = await this.#commit([{ path, name: 'capture.png', ext: '.png', bytes, isImage: true }]);
    // The batch holds one file, so false means that this very picture was refused or could not be
    // read, and its saved copy has no owner left.
    if (!isAdded) await this.#discard(path);
    return isAdded;
  };

  /** Points at a file of the workspace, or at lines that the latest turn changed. */
  readonly attachReference = ({ path, ...location }: FileReference | { path: string }): boolean => {
    const { draft } = this.#needs;
    if (!this.#takes('file')) {
      this.#needs.notices.onAttachmentUnavailable();
      return false;
    }
    const n = draft.nextNumber();
    const name = path.split('/').at(-1)!;
    // Takes the last dot and what follows: 'b.test.ts' gives '.ts', 'Makefile' gives an empty
    // string, and '.env' counts as an extension as a whole.
    const ext = /\.[^.]+$/.exec(name)?.[0] ?? '';
    // The size is not looked up, so bytes is 0. The reference flag makes the overlay leave the
    // size out and offer no button to open the file.
    const file = {
      kind: 'file',
      id: `file-${Date.now()}-${n}`,
      n,
      path,
      name,
      ext,
      bytes: 0,
      reference: true,
    } as const;
    // A bare { path } has no turnId and gets no location; for a FileReference, everything but the
    // path becomes the location.
    const attachment: FileAttachment = 'turnId' in location ? { ...file, location } : file;
    return this.#add(attachment);
  };

  /**
   * No rule is asked here: #takes would let a resource through in any case, since only images and
   * files can be switched off.
   */
  readonly attachResource = (
    resource: Pick<ResourceAttachment, 'uri' | 'serverId' | 'text' | 'truncated'>,
  ): boolean => {
    const n = this.#needs.draft.nextNumber();
    return this.#add({ kind: 'resource', id: `resource-${Date.now()}-${n}`, n, ...resource });
  };

  /** An image that the clipboard holds, as base64. What is not taken is deleted again. */
  readonly attachClipboardImage = async (base64: string): Promise<ClipboardImageOutcome> => {
    const saved = await this.#needs.bridge.attach.saveClipboardImage(base64);
    if (!saved.ok) return { outcome: 'not-saved', error: saved.error };
    if (!saved.path || !isWholeImage(saved)) return { outcome: 'not-saved' };
    const outcome = this.#addSavedImage(saved.path, saved);
    // These two outcomes are reported here, so a caller must not report them again. 'full' and
    // 'not-saved' are left to the caller, as takeImage does.
    if (outcome === 'unavailable') this.reportUnavailable();
    if (outcome === 'over-budget') this.#needs.notices.onImageAttachmentLimitExceeded();
    if (outcome !== 'added') await this.#discard(saved.path);
    return { outcome };
  };

  /**
   * Has no await between asking the rules and attaching, so neither the rules nor the draft can
   * change in between.
   */
  #addSavedImage(path: string, image: AttachedImage): ClipboardImageOutcome['outcome'] {
    const { draft } = this.#needs;
    const { imagesEnabled, imageAttachmentLimits } = this.#needs.rules;
    if (!imagesEnabled) return 'unavailable';
    const { dataUrl, mimeType, width, height, bytes } = image;
    // The new image is weighed together with those in the draft: with a maxCount of 3 and three
    // images attached, the fourth is refused.
    if (imageBudgetExcess([...this.#images(), { bytes }], imageAttachmentLimits)) return 'over-budget';
    const n = draft.nextNumber();
    const facts = { path, mimeType, width, height, bytes, dataUrl };
    const attachment: ImageAttachment = { kind: 'image', id: `clip-${Date.now()}-${n}`, n, ...facts };
    return draft.attach([attachment]).length > 0 ? 'added' : 'full';
  }

  async #discard(path: string): Promise<void> {
    // A failed deletion is only logged, so the outcome that the caller already has still stands.
    await this.#needs.bridge.attach.discardClipboardImage(path).catch((error: unknown) => {
      console.warn('[qor] an image that was not attached could not be deleted:', error);
    });
  }

  /**
   * The focus goes to the draft whether or not the attachment found room.
   */
  #add(attachment: ComposerAttachment): boolean {
    const isAdded = this.#needs.draft.attach([attachment]).length > 0;
    this.#needs.draft.focus();
    return isAdded;
  }

  #images = (): ImageAttachment[] =>
    this.#needs.draft.getSnapshot().attachments.filter((attachment) => attachment.kind === 'image');

  /**
   * Works in two passes: the first reads the files, the second filters and attaches without an
   * await, so what it checks still holds when attach runs. The answer is true as soon as one file
   * was added, even if others of the batch were refused.
   */
  async #commit(files: readonly AttachableFile[]): Promise<boolean> {
    const { draft } = this.#needs;
    const outcome = { hadUnavailable: false, wasOverBudget: false };
    const made: ComposerAttachment[] = [];
    for (const file of files) {
      // One at a time, because #read weighs each image against those made before it.
      const attachment = await this.#read(file, made, outcome);
      if (attachment) made.push(attachment);
    }

    const { imageAttachmentLimits } = this.#needs.rules;
    const usable = made.filter((attachment) => this.#takes(attachment.kind));
    // #read has marked the files it refused itself; this catches a type that was switched off
    // while later files were being read.
    if (usable.length < made.length) outcome.hadUnavailable = true;
    const fitting: ComposerAttachment[] = [];
    // The filter in #images makes a new array, so pushing to it below leaves the draft's snapshot
    // alone.
    const images: { bytes: number }[] = this.#images();
    for (const attachment of usable) {
      if (fitting.length === draft.room()) break;
      if (attachment.kind === 'image') {
        // An image over the budget is passed over and the loop goes on, so a smaller one may still
        // fit: with 6 of 10 bytes used, an image of 5 is refused and a following one of 3 is
        // taken.
        if (imageBudgetExcess([...images, attachment], imageAttachmentLimits)) {
          outcome.wasOverBudget = true;
          continue;
        }
        images.push(attachment);
      }
      fitting.push(attachment);
    }
    const dropped = usable.length - fitting.length;
    if (dropped > 0) console.warn(`[qor] ${dropped} attachment(s) dropped — 5-cap reached during async open/read`);
    const added = draft.attach(fitting);

    const notices = this.#needs.notices;
    // Each notice is given at most once for a batch, however many files it concerns.
    if (outcome.wasOverBudget) notices.onImageAttachmentLimitExceeded();
    if (outcome.hadUnavailable) notices.onAttachmentUnavailable();
    draft.focus();
    return added.length > 0;
  }

  /**
   * Builds the record for one file, or answers undefined. The reason is written into the outcome
   * object that the whole batch shares; an image that cannot be read is only logged and marks
   * nothing there.
   */
  async #read(
    file: AttachableFile,
    before: readonly ComposerAttachment[],
    outcome: { hadUnavailable: boolean; wasOverBudget: boolean },
  ): Promise<ComposerAttachment | undefined> {
    const { path, name, ext, bytes, isImage } = file;
    if (!this.#takes(isImage ? 'image' : 'file')) {
      console.warn('[qor] attachment type is not available for the active runtime', path);
      outcome.hadUnavailable = true;
      return undefined;
    }
    const n = this.#needs.draft.nextNumber();
    if (!isImage) return { kind: 'file', id: `file-${Date.now()}-${n}`, n, path, name, ext, bytes };

    const image = await this.#needs.bridge.attach.readImage(path);
    if (!image.ok || !isWholeImage(image)) {
      console.warn('[qor] readImage failed', path);
      return undefined;
    }
    const images = before.filter((attachment) => attachment.kind === 'image');
    // Weighs only the images of this batch; those already in the draft are counted in #commit.
    const excess = imageBudgetExcess([...images, image], this.#needs.rules.imageAttachmentLimits);
    if (excess) {
      console.warn('[qor] image attachment exceeds current runtime budget', excess);
      outcome.wasOverBudget = true;
      return undefined;
    }
    if (!this.#takes('image')) {
      console.warn('[qor] image attachment capability changed before commit');
      outcome.hadUnavailable = true;
      return undefined;
    }
    const { dataUrl, mimeType, width, height } = image;
    // The size comes from what was read, not from the file list, so the record carries the same
    // number that the budget check used.
    const facts = { path, mimeType, width, height, bytes: image.bytes, dataUrl };
    return { kind: 'image', id: `img-${Date.now()}-${n}`, n, ...facts };
  }

  /**
   * Only images and files depend on the rules; a paste or a resource is taken whatever they say.
   */
  #takes(kind: ComposerAttachment['kind']): boolean {
    const { imagesEnabled, filesEnabled } = this.#needs.rules;
    return kind === 'image' ? imagesEnabled : kind !== 'file' || filesEnabled;
  }
}

/** What a lost request leaves behind is the draft as it was. */
async function logged(work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    console.warn('[qor] files could not be attached:', error);
  }
}

/**
 * Checks that the five facts are present with the right type, not that they make sense: a width of
 * 0 passes.
 */
const isWholeImage = (image: Partial<AttachedImage>): image is AttachedImage =>
  typeof image.dataUrl === 'string' &&
  typeof image.mimeType === 'string' &&
  [image.width, image.height, image.bytes].every((value) => typeof value === 'number');
