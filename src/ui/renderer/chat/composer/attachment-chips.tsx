/*
 * Shows the attachments of a draft as a row of chips, or as one stacked chip once there are more
 * than MAX_CHIPS. File references get a plain chip with its own remove button; other attachments
 * get a chip that opens a popover. The single and the collapsed chip both hand their attachments
 * to the same Overlay, so one popover body serves a list of one as well as the full list.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';
import { ATTACHMENT_ICONS, AttachmentOverlayBody, type OpenAttachment } from './attachment-overlay.tsx';
import { ChipStack } from './chip-stack.tsx';
import {
  attachmentLabel,
  type ComposerAttachment,
  type FileAttachment,
  MAX_ATTACHMENTS,
} from './composer-attachment.ts';

/** More chips than this would push the text field away from the conversation. */
const MAX_CHIPS = 3;
/**
 * Leaves out horizontal padding, because the reference chip needs less of it on the side of its
 * button.
 */
const chip =
  'flex h-8 max-w-full min-w-0 items-center gap-2 rounded-control bg-secondary text-ui text-secondary-foreground';

export interface AttachmentChipsProps {
  /**
   * Kept in the given order; an empty list renders nothing.
   */
  attachments: readonly ComposerAttachment[];
  onOpen: OpenAttachment;
  /**
   * Reaches reference chips only. The collapsed chip is not given it, so with four or more
   * attachments no remove button is drawn here, even for references.
   */
  onRemove: (attachment: ComposerAttachment) => void;
}

export function AttachmentChips({ attachments, onOpen, onRemove }: AttachmentChipsProps) {
  if (attachments.length === 0) return null;
  // Comes before the look at kinds, so references are folded in too: three attachments make three
  // chips, four make one.
  if (attachments.length > MAX_CHIPS) return <CollapsedChip {...{ attachments, onOpen }} />;
  return (
    <div className="flex flex-wrap gap-2">
      {attachments.map((attachment) =>
        attachment.kind === 'file' && attachment.reference ? (
          <ReferenceChip key={attachment.id} attachment={attachment} onRemove={() => onRemove(attachment)} />
        ) : (
          <AttachmentChip key={attachment.id} {...{ attachment, onOpen }} total={attachments.length} />
        ),
      )}
    </div>
  );
}

function ReferenceChip({ attachment, onRemove }: { attachment: FileAttachment; onRemove: () => void }) {
  const { t } = useI18n();
  const label = attachmentLabel(attachment);
  // When the file location names a turn, the tooltip tells that turn and not the label, which the
  // chip shows anyway.
  const turn = attachment.location?.turnId;
  return (
    <div
      data-testid="attachment-chip"
      title={turn ? t('attachmentChip.locationSourceTurn', { turn }) : label}
      className={`${chip} pr-1 pl-2`}
    >
      <span className="min-w-0 truncate">@{label}</span>
      <Button
        variant="ghost"
        size="icon-xs"
        aria-label={t('attachmentChip.removeReference', { label })}
        onClick={onRemove}
      >
        <Icon name="close" />
      </Button>
    </div>
  );
}

interface AttachmentChipProps {
  attachment: ComposerAttachment;
  /**
   * Counts all attachments of the draft, references included. Beside one reference and one image,
   * an image chip therefore reads 3/MAX_ATTACHMENTS.
   */
  total: number;
  onOpen: OpenAttachment;
}

function AttachmentChip({ attachment, total, onOpen }: AttachmentChipProps) {
  const { t } = useI18n();
  const label = attachmentLabel(attachment);
  // Only the file kind is read for a location, so the check on kind must come first for the types
  // to allow the access.
  const turn = attachment.kind === 'file' ? attachment.location?.turnId : undefined;
  return (
    <Popover>
      <PopoverTrigger
        data-testid="attachment-chip"
        aria-label={t('attachmentChip.chipAriaLabel', { label })}
        title={turn ? t('attachmentChip.locationSourceTurn', { turn }) : t('attachmentChip.chipTitle')}
        className={`${chip} px-2 hover:bg-accent`}
      >
        {attachment.kind === 'image' ? (
          <img src={attachment.dataUrl} alt="" className="size-5 shrink-0 rounded-code object-cover" />
        ) : (
          <Icon name={ATTACHMENT_ICONS[attachment.kind]} className="text-muted-foreground" />
        )}
        <span data-testid="chip-count-badge" className="min-w-0 truncate tabular-nums">
          {label} · {total}/{MAX_ATTACHMENTS}
        </span>
      </PopoverTrigger>
      <Overlay attachments={[attachment]} onOpen={onOpen} />
    </Popover>
  );
}

/**
 * Stands for the whole list with a count, and adds the word "full" when that count equals
 * MAX_ATTACHMENTS.
 */
function CollapsedChip({ attachments, onOpen }: Omit<AttachmentChipsProps, 'onRemove'>) {
  const { t } = useI18n();
  const total = attachments.length;
  return (
    <Popover>
      <PopoverTrigger
        data-testid="attachment-chip-collapsed"
        aria-label={t('attachmentChip.collapsedAriaLabel', { total })}
        title={t('attachmentChip.collapsedTitle')}
        className="flex w-fit items-center gap-3 rounded-card bg-secondary px-3 py-1.5 text-ui text-secondary-foreground hover:bg-accent"
      >
        <ChipStack layers={total} />
        <span data-testid="chip-count-badge" className="tabular-nums">
          {total}/{MAX_ATTACHMENTS}
          {total === MAX_ATTACHMENTS && ' full'}
        </span>
      </PopoverTrigger>
      <Overlay {...{ attachments, onOpen }} />
    </Popover>
  );
}

/**
 * Opens above the chip, and its height is capped at the room Radix measures there, so a long list
 * scrolls inside the popover and does not run off the window.
 */
const Overlay = ({ attachments, onOpen }: Omit<AttachmentChipsProps, 'onRemove'>) => (
  <PopoverContent
    side="top"
    align="start"
    data-testid="attachment-overlay"
    className="max-h-(--radix-popover-content-available-height) w-96 overflow-y-auto p-3"
  >
    <AttachmentOverlayBody {...{ attachments, onOpen }} />
  </PopoverContent>
);
