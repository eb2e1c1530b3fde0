/*
 * Renders the attachments of a draft as rows with a title, a detail line, a line of facts and,
 * where the path allows it, a button that opens the file. describe brings every kind of attachment
 * into the same shape, so OverlayItem treats only the image thumbnail and the pasted text apart.
 * openablePath decides whether the button appears; a click calls onOpen, and each row keeps the
 * error of its own last try. The attachments themselves are only read here.
 */
import { useState } from 'react';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import type { IpcResult } from '../../../../contract/ipc-result.ts';
import type { Translate } from '../../../../i18n/runtime.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { formatBytes } from '../../kit/format-bytes.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { attachmentLabel, type ComposerAttachment, isAbsolutePath, locationLabel } from './composer-attachment.ts';

/**
 * Limits how much of a long paste is put on the page; PastedText gives the rest as a count.
 */
const PREVIEW_CHARS = 2000;
/**
 * A longer URI is cut at this length in the detail line, without a mark.
 */
const MAX_URI_CHARS = 2048;

/**
 * Failure can arrive in two ways, as an answer whose ok is false or as a rejected promise;
 * OverlayItem shows both in the row.
 */
export type OpenAttachment = (path: string) => Promise<IpcResult>;

/**
 * The Record type asks for every kind, so a new kind of attachment without an icon does not
 * compile.
 */
export const ATTACHMENT_ICONS: Readonly<Record<ComposerAttachment['kind'], IconName>> = {
  image: 'image',
  file: 'file',
  paste: 'document',
  resource: 'link',
};

/** What is attached, one row each, and how to take it out again. */
export function AttachmentOverlayBody(props: { attachments: readonly ComposerAttachment[]; onOpen: OpenAttachment }) {
  const { attachments, onOpen } = props;
  const { t } = useI18n();
  return (
    <div data-testid="attachment-overlay-body" className="flex flex-col gap-3">
      <header>
        <p className="font-medium">{t('attachmentChip.overlayCount', { count: attachments.length })}</p>
        <p className="text-meta text-muted-foreground">{t('attachmentChip.overlayRemoveHint')}</p>
      </header>
      <ul className="flex flex-col gap-3">
        {attachments.map((attachment) => (
          <OverlayItem key={attachment.id} {...{ attachment, onOpen }} />
        ))}
      </ul>
    </div>
  );
}

function OverlayItem({ attachment, onOpen }: { attachment: ComposerAttachment; onOpen: OpenAttachment }) {
  const { t } = useI18n();
  const [error, setError] = useState('');
  const { title, detail, detailTitle, meta } = describe(attachment, t);
  const path = openablePath(attachment);
  const open = async (target: string) => {
    // Clears the message of the previous try, so that it does not stay beside a file that has
    // opened since.
    setError('');
    try {
      const answer = await onOpen(target);
      if (!answer.ok) setError(formatIpcError(answer.error, answer.message));
    } catch (failure) {
      // A rejected call brings no error code, so only its message is handed on.
      setError(formatIpcError(undefined, errorMessageOf(failure)));
    }
  };
  return (
    <li data-testid="overlay-item" className="flex gap-3">
      {attachment.kind === 'image' ? (
        <img src={attachment.dataUrl} alt={title} className="size-12 shrink-0 rounded-code object-cover" />
      ) : (
        <Icon name={ATTACHMENT_ICONS[attachment.kind]} className="mt-0.5 text-muted-foreground" />
      )}
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate font-medium">{title}</span>
          {path && (
            <Button
              variant="outline"
              size="sm"
              className="h-6! px-2! text-meta!"
              title={t('attachmentChip.openExternalTitle')}
              onClick={() => void open(path)}
            >
              ↗ {t('attachmentChip.openExternalButton')}
            </Button>
          )}
        </div>
        <p title={detailTitle} className="text-meta wrap-anywhere text-muted-foreground">
          {detail}
        </p>
        <p className="text-meta text-muted-foreground">{meta}</p>
        {attachment.kind === 'paste' && <PastedText n={attachment.n} text={attachment.text} />}
        {error && (
          <p role="alert" data-testid="overlay-open-error" className="text-meta text-destructive">
            {error}
          </p>
        )}
      </div>
    </li>
  );
}

function PastedText({ n, text }: { n: number; text: string }) {
  const { t } = useI18n();
  // Zero or negative when the text is shown whole; a paste of 2500 characters gives 500.
  const hidden = text.length - PREVIEW_CHARS;
  return (
    <>
      <pre
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls, also by keyboard
        tabIndex={0}
        aria-label={t('attachmentChip.pastedTextOriginal', { n })}
        data-testid="overlay-paste-text"
        data-selectable=""
        className="mt-1 max-h-40 overflow-auto rounded-control border border-code-border bg-code-bg p-2 font-mono text-meta break-words whitespace-pre-wrap"
      >
        {text.slice(0, PREVIEW_CHARS)}
      </pre>
      {hidden > 0 && (
        <p data-testid="overlay-paste-more" className="text-meta text-muted-foreground">
          {t('attachmentChip.pastedTextMore', { count: hidden })}
        </p>
      )}
    </>
  );
}

interface Description {
  title: string;
  detail: string;
  /**
   * The full path for hovering, since detail may be shortened; pastes and resources have none.
   */
  detailTitle?: string;
  meta: string;
}

/**
 * Has one case for each kind and no default, so a kind added to the union needs its own case here
 * to give the row its texts.
 */
function describe(attachment: ComposerAttachment, t: Translate): Description {
  switch (attachment.kind) {
    case 'image': {
      const { path, mimeType, width, height, bytes } = attachment;
      const meta = `${mimeType} · ${width}×${height} · ${formatBytes(bytes)}`;
      return { title: attachmentLabel(attachment), detail: shortPath(path), detailTitle: path, meta };
    }
    case 'file': {
      const { n, path, ext, bytes, location, reference } = attachment;
      // '.ts' becomes 'TS'. For a reference the size is replaced by false, and the filter removes
      // it along with an empty extension, so a reference to 'Makefile' leaves the line of facts
      // empty.
      const facts = [ext.slice(1).toUpperCase(), !reference && formatBytes(bytes)].filter(Boolean).join(' · ');
      // With a location, detail becomes path and lines, such as 'src/a.ts:3–8', and meta names the
      // turn in place of type and size. Without one, detail is the shortened path.
      return {
        title: `File #${n}`,
        detail: locationLabel(attachment) ?? shortPath(path),
        detailTitle: path,
        meta: location ? t('attachmentChip.locationSourceTurn', { turn: location.turnId }) : facts,
      };
    }
    case 'resource': {
      const { uri, serverId: server, truncated } = attachment;
      const key = truncated ? 'attachmentChip.resourceClipped' : 'attachmentChip.resourceFromServer';
      return { title: attachmentLabel(attachment), detail: uri.slice(0, MAX_URI_CHARS), meta: t(key, { server }) };
    }
    case 'paste': {
      const { lines, chars } = attachment;
      const detail = `+${lines} lines · ${chars} chars`;
      return { title: attachmentLabel(attachment), detail, meta: t('attachmentChip.pastedFromClipboard') };
    }
  }
}

/**
 * Pastes and resources have no path, and references are left out on purpose by the flag. An image
 * or any other file still needs an absolute path; a relative one gives undefined and the row shows
 * no button.
 */
function openablePath(attachment: ComposerAttachment): string | undefined {
  if (attachment.kind !== 'image' && (attachment.kind !== 'file' || attachment.reference)) return undefined;
  return isAbsolutePath(attachment.path) ? attachment.path : undefined;
}

/** The end says which file it is. */
function shortPath(path: string): string {
  // Splits after each separator and keeps it, so either kind of slash survives. '/home/a/b/c.ts'
  // gives '/', 'home/', 'a/', 'b/' and 'c.ts': five parts, shown as '…/a/b/c.ts'. Four parts or
  // fewer stay whole.
  const parts = path.split(/(?<=[/\\])/);
  return parts.length > 4 ? `…/${parts.slice(-3).join('')}` : path;
}
