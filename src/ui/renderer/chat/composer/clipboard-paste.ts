/*
 * Decides for each paste whether it becomes an attachment or stays ordinary text. takePaste
 * answers at once, because the field has to know whether to insert the text itself; an image is
 * read and saved afterwards in takeImage, which reports failures through onWarning.
 */
import { t } from '../../../../i18n/runtime.ts';
import type { AttachmentIntake } from './attachment-intake.ts';
import { MAX_ATTACHMENTS, pasteAttachment } from './composer-attachment.ts';
import type { ComposerDraft } from './composer-draft.ts';
import { belongsInAttachment } from './pasted-text.ts';

export interface PasteNeeds {
  draft: ComposerDraft;
  attachments: Pick<AttachmentIntake, 'imagesEnabled' | 'reportUnavailable' | 'attachClipboardImage'>;
  onWarning: (text: string) => void;
}

export interface PasteGesture {
  clipboardData: Pick<DataTransfer, 'getData' | 'items'>;
  /** The user asked for the text as it is. */
  isPlain: boolean;
  /** What was last copied in this field: its tokens are our own. */
  ownText: string;
}

/** Answers whether the paste is taken care of. If not, the field inserts the text itself. */
export function takePaste({ clipboardData, isPlain, ownText }: PasteGesture, needs: PasteNeeds): boolean {
  const { draft, attachments, onWarning } = needs;
  const text = clipboardData.getData('text/plain');
  // A plain paste without text goes on, so an image alone is still taken.
  if (isPlain && text !== '') return false;
  const image = [...clipboardData.items].find((item) => item.kind === 'file' && item.type.startsWith('image/'));
  if (image && !attachments.imagesEnabled) {
    attachments.reportUnavailable();
    return true;
  }
  const isApart = text !== ownText && belongsInAttachment(text);
  if (!image && !isApart) return false;
  if (draft.room() === 0) {
    onWarning(t('clipboardPaste.attachmentLimitReached', { max: MAX_ATTACHMENTS }));
    // Claims the paste though nothing is attached; with false the field would insert the long text
    // itself.
    return true;
  }
  const file = image?.getAsFile();
  // Not awaited, since the answer is needed now; takeImage catches its own errors, so no rejection
  // is left unhandled.
  if (file) void takeImage(file, needs);
  else draft.attach([pasteAttachment(draft.nextNumber(), text)]); // pasted by hand, it stays whole
  return true;
}

async function takeImage(file: File, { attachments, onWarning }: PasteNeeds): Promise<void> {
  try {
    const dataUrl = await readDataUrl(file);
    // Cuts off the header up to the comma: 'data:image/png;base64,AAAA' leaves 'AAAA'.
    const { outcome, error } = await attachments.attachClipboardImage(dataUrl.slice(dataUrl.indexOf(',') + 1));
    // 'unavailable' and 'over-budget' have no branch here, because attachClipboardImage has
    // already given notice of them.
    if (error) onWarning(t('clipboardPaste.imageSaveFailedWithError', { error }));
    else if (outcome === 'not-saved') onWarning(t('clipboardPaste.imageSaveFailed'));
    else if (outcome === 'full') onWarning(t('composer.attachLimitPasteBlocked', { max: MAX_ATTACHMENTS }));
  } catch (error) {
    console.warn('[qor] the pasted image could not be attached:', error);
    onWarning(t('clipboardPaste.imageSaveFailed'));
  }
}

function readDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(new Error('read failed'));
    reader.onload = () => {
      if (typeof reader.result === 'string') resolve(reader.result);
      else reject(new Error('clipboard image is not a string dataURL'));
    };
    reader.readAsDataURL(file);
  });
}
