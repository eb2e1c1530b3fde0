/*
 * Draws one queued message and turns keys and clicks on it into callbacks; it changes no message
 * itself. A pending message offers its actions, one on its way shows a status text instead, and
 * while editing the row gives way to a text editor. The row itself takes the focus, so key
 * handling has to tell keys meant for the row from those meant for a control inside it.
 */
import { type KeyboardEvent, useRef, useState } from 'react';
import { matchesShortcut } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Checkbox, Textarea } from '../../kit/form.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { isPending, MAX_ITEM_CHARS, type QueuedMessage } from './message-queue-store.ts';

export interface MessageQueueRowProps {
  item: QueuedMessage;
  /** From 1. */
  position: number;
  count: number;
  /**
   * Says whether the neighbour above is pending; the row adds the condition that its own message
   * is too.
   */
  moveUpEnabled: boolean;
  moveDownEnabled: boolean;
  onToggle: () => void;
  onSendNow: () => void;
  onRemove: () => void;
  onEdit: (text: string) => void;
  onMove: (delta: number) => void;
  onMoveFocus: (delta: number) => void;
}

export function MessageQueueRow(props: MessageQueueRowProps) {
  const { item, position, count, onToggle, onSendNow, onRemove, onEdit, onMove, onMoveFocus } = props;
  const { t } = useI18n();
  const [editing, setEditing] = useState(false);
  const row = useRef<HTMLLIElement>(null);
  // Once a delivery holds the message, it can no longer be selected, moved or removed from here.
  const pending = isPending(item);
  const canMoveUp = pending && props.moveUpEnabled;
  const canMoveDown = pending && props.moveDownEnabled;

  const onKeyDown = (event: KeyboardEvent<HTMLLIElement>) => {
    // Leaves keys alone that belong to the editor, to an input method still composing a character,
    // or to an input element in the row.
    if (editing || event.nativeEvent.isComposing || event.target instanceof HTMLInputElement) return;
    // Looking up and running are separate, so that the browser's default is prevented only for
    // keys the row uses.
    const action = keyAction(event);
    if (!action) return;
    event.preventDefault();
    action();
  };
  const keyAction = (event: KeyboardEvent<HTMLLIElement>): (() => void) | undefined => {
    // False when a button inside the row has the focus. Enter and Space must then press that
    // button, not toggle the message.
    const onRow = event.target === event.currentTarget;
    const press = event.nativeEvent;
    // The check sits inside the action: a move that is not possible still consumes the key, so the
    // list does not scroll instead.
    if (onRow && matchesShortcut('queue.moveUp', press)) return () => canMoveUp && onMove(-1);
    if (onRow && matchesShortcut('queue.moveDown', press)) return () => canMoveDown && onMove(1);
    // Has to come after the move shortcuts, which may contain a modifier, as Alt+ArrowDown does.
    // Other combinations are left to handlers further up.
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return undefined;
    // Works from the buttons in the row as well, unlike the keys below.
    if (event.key === 'ArrowUp') return () => onMoveFocus(-1);
    if (event.key === 'ArrowDown') return () => onMoveFocus(1);
    if (!onRow) return undefined;
    if (event.key === 'Enter' || event.key === ' ') return () => pending && onToggle();
    if (event.key === 'Delete' || event.key === 'Backspace') return () => pending && onRemove();
    return undefined;
  };

  return (
    <li
      ref={row}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the row takes the keys of the list
      tabIndex={0}
      aria-label={`${t('messageQueuePanel.position', { position, count })}: ${item.text}`}
      data-selected={item.selected}
      onKeyDown={onKeyDown}
      className={cn(
        'group flex min-h-8 items-center gap-2 rounded-control px-1.5 text-ui',
        'hover:bg-accent/60 hover:text-foreground focus-within:text-foreground focus:text-foreground',
        item.selected ? 'bg-accent text-foreground' : 'text-muted-foreground',
      )}
    >
      {editing ? (
        <QueueEditor
          text={item.text}
          onDone={(text) => {
            // Takes the focus while the editor still exists. Removing the focused editor first
            // would lose the focus, and the keys of the list with it.
            row.current?.focus();
            setEditing(false);
            // Undefined means cancelled. If a delivery took the message while the editor was open,
            // the store finds nothing pending under this id and the new text is not applied.
            if (text !== undefined) onEdit(text);
          }}
        />
      ) : (
        <>
          <Checkbox
            tabIndex={-1}
            checked={item.selected}
            disabled={!pending}
            onCheckedChange={onToggle}
            aria-label={t('messageQueuePanel.select')}
          />
          {item.appSource && (
            <span title={item.appSource} className="shrink-0 rounded-code border border-border px-1 text-tiny">
              {t('messageQueuePanel.fromApp')}
            </span>
          )}
          <span className="min-w-0 flex-1 truncate" title={item.text}>
            {item.text}
          </span>
          {pending ? (
            <span className="flex shrink-0 opacity-0 group-focus-within:opacity-100 group-hover:opacity-100 group-focus:opacity-100">
              <RowButton
                icon="arrowUp"
                label={t('messageQueuePanel.moveUp')}
                disabled={!canMoveUp}
                onClick={() => onMove(-1)}
              />
              <RowButton
                icon="arrowDown"
                label={t('messageQueuePanel.moveDown')}
                disabled={!canMoveDown}
                onClick={() => onMove(1)}
              />
              <RowButton icon="edit" label={t('messageQueuePanel.edit')} onClick={() => setEditing(true)} />
              <RowButton icon="send" label={t('messageQueuePanel.sendNow')} onClick={onSendNow} />
              <RowButton icon="close" label={t('messageQueuePanel.remove')} onClick={onRemove} />
            </span>
          ) : (
            <span className="shrink-0 text-meta">
              {t(item.handedOffAs === undefined ? 'messageQueuePanel.delivering' : 'messageQueuePanel.handedOff')}
            </span>
          )}
        </>
      )}
    </li>
  );
}

interface RowButtonProps {
  icon: IconName;
  label: string;
  disabled?: boolean;
  onClick: () => void;
}

/**
 * The button shows only an icon, so the label serves both as its accessible name and as its
 * tooltip.
 */
const RowButton = ({ icon, label, disabled = false, onClick }: RowButtonProps) => (
  <Button variant="ghost" size="icon-xs" aria-label={label} title={label} disabled={disabled} onClick={onClick}>
    <Icon name={icon} />
  </Button>
);

/** Answers the new text, or nothing when the old one stays. */
function QueueEditor({ text, onDone }: { text: string; onDone: (text?: string) => void }) {
  const { t } = useI18n();
  // The text is only the starting value; a later change to the message does not overwrite what is
  // being typed.
  const [draft, setDraft] = useState(text);
  // Measured without outer spaces, because the store trims before it checks: 8000 characters and a
  // trailing newline can still be saved.
  const { length } = draft.trim();
  // The same bounds as in the store, whose update throws on an empty or overlong text.
  const canSave = length > 0 && length <= MAX_ITEM_CHARS;
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter or Escape may belong to the input method here, to accept or drop a composition, and
    // must not close the editor.
    if (event.nativeEvent.isComposing) return;
    // Shift+Enter falls through to the textarea and starts a new line, and so does Enter while the
    // text cannot be saved.
    if (event.key === 'Escape') onDone();
    else if (event.key === 'Enter' && !event.shiftKey && canSave) onDone(draft);
    else return;
    event.preventDefault();
    // Keeps a handled Escape or Enter from the row and from handlers further up, which could act
    // on it a second time.
    event.stopPropagation();
  };
  return (
    <div className="flex w-full flex-wrap items-center justify-end gap-2 py-1.5">
      <Textarea
        // oxlint-disable-next-line jsx-a11y/no-autofocus -- the user has just asked to edit it
        autoFocus
        aria-label={t('messageQueuePanel.editLabel')}
        value={draft}
        rows={2}
        className="min-h-14 text-read text-foreground"
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {length > MAX_ITEM_CHARS && (
        <span role="alert" className="mr-auto text-meta text-destructive">
          {t('messageQueuePanel.tooLong', { count: MAX_ITEM_CHARS })}
        </span>
      )}
      <Button variant="ghost" size="sm" onClick={() => onDone()}>
        {t('messageQueuePanel.cancel')}
      </Button>
      <Button variant="outline" size="sm" disabled={!canSave} onClick={() => onDone(draft)}>
        {t('messageQueuePanel.save')}
      </Button>
    </div>
  );
}
