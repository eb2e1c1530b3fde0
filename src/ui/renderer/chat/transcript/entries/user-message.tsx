/*
 * Draws a message from the user side of the conversation, with a note on its origin, its text and
 * the actions below. Long text starts folded and can be opened, while a search highlight opens it
 * for as long as it lasts. Editing is state shared through MessageEditContext: the edit action
 * stores this entry's index there, and the message with that index then draws the form in place of
 * itself. Other actions hand the entry and its index to handlers from context.
 */
import { memo, use, useState } from 'react';
import type { FileReference } from '../../../../../shared/file-references.ts';
import type { UserEntry } from '../../../../../shared/transcript-entries.ts';
import { useNativeContextMenu } from '../../../hooks/native-menus.ts';
import { type I18n, useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { wordBreaksOf } from '../../word-breaks.ts';
import { splitPath } from '../changes/file-name.tsx';
import {
  AfterUserMessageContext,
  type EntryRef,
  HighlightContext,
  MessageEditContext,
  PreviewTargetContext,
  StarredContext,
  TranscriptActionsContext,
  TranscriptSettingsContext,
} from '../transcript-context.ts';
import { CopyAction, MessageAction, MessageActions } from './message-actions.tsx';
import { MessageEditForm } from './message-edit-form.tsx';
import { UserText } from './user-text.tsx';

/** More than twelve lines hold: what cannot be seen is not laid out. */
const FOLDED_CHARS = 5_000;

/** Longer texts start cut at twelve lines. */
const isLong = (text: string) => text.length > 1_200 || text.split('\n', 14).length > 13;

export const UserMessage = memo(function UserMessage({ entry, idx }: { entry: UserEntry; idx: number }) {
  const { t } = useI18n();
  const edit = use(MessageEditContext);
  const highlight = use(HighlightContext);
  const onPreviewTarget = use(PreviewTargetContext);
  const renderAfter = use(AfterUserMessageContext);
  const openMenu = useNativeContextMenu();
  // Holds just the user's own choice. It survives a highlight, which unfolds the text without
  // setting it.
  const [isWhole, setIsWhole] = useState(false);
  const { text, awaitingHostId } = entry;
  const ref: EntryRef<UserEntry> = { entry, idx };
  const note = originNote(entry, t);
  // Either measure is enough: 1,201 characters, or 14 lines. The split in isLong stops at 14
  // pieces, so a huge text is not cut up in full just to learn that it is long.
  const canFold = isLong(text);
  // A match could lie beyond the cut, so a highlight shows the whole text. The toggle is hidden
  // meanwhile, as it would change nothing visible.
  const isFolded = canFold && !isWhole && !highlight;

  // Stands after the hooks because React needs them all to run in the same order whether or not
  // the form is shown. Cancelling sets the shared index to null, which brings the message back.
  if (edit?.editingEntryIdx === idx) {
    return (
      <MessageEditForm
        text={text}
        busy={edit.editBusy ?? false}
        onSave={(draft) => edit.onEditSave(ref, draft)}
        onCancel={() => edit.setEditingEntryIdx(null)}
      />
    );
  }
  // Stays undefined when nobody takes preview targets. UserText then leaves file pointers as plain
  // text instead of drawing buttons that do nothing.
  const openReference = onPreviewTarget && ((reference: FileReference) => onPreviewTarget(targetOf(reference)));
  return (
    <div className="group/message flex flex-col items-end">
      {note && <p className="mb-1 text-meta text-muted-foreground">{note}</p>}
      <section
        aria-label={t('userMessage.label')}
        aria-busy={awaitingHostId}
        onContextMenu={(event) =>
          openMenu(event, 'command-item', { 'command.copy': () => void navigator.clipboard.writeText(text) })
        }
        className={cn(
          'max-w-[80%] min-w-0 rounded-card bg-message-user-bg px-3 py-2 text-read text-pretty text-message-user-fg',
          awaitingHostId && 'opacity-70',
        )}
      >
        <div
          data-selectable=""
          className={cn('wrap-anywhere whitespace-pre-wrap', isFolded && 'line-clamp-12', wordBreaksOf(text))}
        >
          <UserText
            text={isFolded ? text.slice(0, FOLDED_CHARS) : text}
            highlight={highlight}
            onReference={openReference}
          />
        </div>
        {canFold && !highlight && (
          <button
            type="button"
            aria-expanded={isWhole}
            onClick={() => setIsWhole(!isWhole)}
            className="mt-1 rounded-code text-meta underline underline-offset-3"
          >
            {isWhole ? t('userMessage.showLess') : t('userMessage.showMore')}
          </button>
        )}
      </section>
      <UserActions entryRef={ref} />
      {renderAfter?.(ref)}
    </div>
  );
});

/**
 * Copying is offered for every user message, even in a read-only transcript, and takes the full
 * text though the message may be folded. The other actions need canChange, and each one shows only
 * if its handler or context is there.
 */
function UserActions({ entryRef }: { entryRef: EntryRef<UserEntry> }) {
  const { t } = useI18n();
  const edit = use(MessageEditContext);
  const { isReadOnly } = use(TranscriptSettingsContext);
  const { onReturnHere, onToggleStar } = use(TranscriptActionsContext);
  const isStarred = use(StarredContext)(entryRef);
  const { text, messageId, injectHint } = entryRef.entry;
  // A message without messageId, such as one the host has not named yet, cannot be starred,
  // returned to or edited. Editing also requires that there is no injectHint, so queued and
  // sub-agent messages do not offer it.
  const canChange = messageId !== undefined && !isReadOnly; // the host knows it by this name
  return (
    <MessageActions className="-mb-3">
      {onToggleStar && canChange && (
        <MessageAction
          icon={isStarred ? 'unpin' : 'pin'}
          label={isStarred ? t('assistantCard.unstarButton') : t('assistantCard.starButton')}
          pressed={isStarred}
          onClick={() => onToggleStar(entryRef)}
        />
      )}
      {onReturnHere && canChange && (
        <MessageAction icon="history" label={t('userMessage.returnHere')} onClick={() => onReturnHere(entryRef)} />
      )}
      {edit && canChange && !injectHint && (
        <MessageAction
          icon="edit"
          label={t('userMessage.edit')}
          onClick={() => edit.setEditingEntryIdx(entryRef.idx)}
        />
      )}
      <CopyAction text={text} label={t('userMessage.copy')} />
    </MessageActions>
  );
}

/** How a message came into the conversation, when the user did not simply send it. */
function originNote(entry: UserEntry, t: I18n['t']): string | undefined {
  // Checked first, so an entry that resumes a turn and also carries an injectHint is noted as
  // resumed.
  if (entry.resumesInterruptedTurn) return t('userMessage.resumed');
  switch (entry.injectHint) {
    case 'sub-agent':
      // Tested for truth, so an empty title falls back to the unnamed wording as well.
      return entry.subAgentTitle
        ? t('userMessage.subAgentReportNamed', { title: entry.subAgentTitle })
        : t('userMessage.subAgentReport');
    case 'queue':
      return t('userMessage.queued');
    case 'interrupt':
      return t('userMessage.interrupting');
    case undefined:
      return undefined;
  }
}

const targetOf = ({ path }: FileReference) => ({
  id: `file:${path}`,
  kind: 'file',
  path,
  title: splitPath(path).name,
  sourceLabel: 'reference',
  createdOrder: 0,
  canOpenExternal: false,
});
