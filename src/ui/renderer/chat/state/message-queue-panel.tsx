/*
 * Shows the queued messages as a collapsible list in which they can be chosen, edited, reordered,
 * removed or sent at once. The store owns the messages: the panel renders its snapshot, rows
 * report what the user did, and the panel turns that into store calls, whose notifications bring
 * the next render. Besides this it keeps the keyboard focus in the list when rows move or vanish,
 * announces moves to screen readers and runs a timer for the next expiry.
 */
import { useEffect, useId, useRef, useState, useSyncExternalStore } from 'react';
import { useShortcutLabel } from '../../hooks/shortcut-store.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { MessageQueueRow } from './message-queue-row.tsx';
import { isPending, type MessageQueueStore, type QueuedMessage } from './message-queue-store.ts';

export interface MessageQueuePanelProps {
  store: MessageQueueStore;
  onSendNow: (item: QueuedMessage) => void;
  /**
   * Changes only the hint in the header; nothing here stops a delivery.
   */
  heldByApproval?: boolean;
}

/** What the user wrote while the agent was busy, above the composer. */
export function MessageQueuePanel({ store, onSendNow, heldByApproval = false }: MessageQueuePanelProps) {
  const { t } = useI18n();
  // The snapshot, not getItems: that one may drop expired messages and call the listeners, which
  // must not happen during a render.
  const items = useSyncExternalStore(store.subscribe, store.getSnapshot);
  const [expanded, setExpanded] = useState(true);
  const [announcement, setAnnouncement] = useState('');
  const listId = useId();
  const list = useRef<HTMLUListElement>(null);
  // Whether the focus belongs in the list. It is a ref because no output depends on it, and it
  // starts false, so mounting takes no focus.
  const hadFocus = useRef(false);
  useExpiry(store, items);

  // The order of the elements matches that of items, so an index in one serves for the other.
  const rows = () => [...(list.current?.children ?? [])] as HTMLElement[];
  // A removed row takes the focus with it. It must never be taken from someone who writes the next message.
  useEffect(() => {
    // Acts only if the list had the focus and has lost it; a row that still holds it is left
    // alone.
    if (!expanded || !hadFocus.current || list.current?.contains(document.activeElement)) return undefined;
    const frame = requestAnimationFrame(() => rows()[0]?.focus());
    return () => cancelAnimationFrame(frame);
  }, [expanded, items.length]);

  if (items.length === 0) return null;
  // A message on its way may still carry its selected mark, but it no longer counts.
  const selected = items.filter((item) => item.selected && isPending(item)).length;
  const toggle = () => {
    // Opening raises the flag, so the effect above moves the focus from the button to the first
    // row; closing lowers it.
    hadFocus.current = !expanded;
    setExpanded(!expanded);
  };
  const move = (item: QueuedMessage, delta: number) => {
    store.move(item.id, delta);
    const at = store.getItems().findIndex(({ id }) => id === item.id);
    // The store ignores a move past either end or across a message that is on its way. The index
    // is then the same as in the rendered list, and nothing is announced. Moving "a" down in a, b,
    // c gives index 1, where the old list has "b", so the code goes on.
    if (items[at]?.id === item.id) return;
    // Waits a frame, so that the rows already stand in their new order.
    requestAnimationFrame(() => rows()[at]?.focus());
    setAnnouncement(
      t('messageQueuePanel.movedAnnouncement', { text: item.text, position: at + 1, count: items.length }),
    );
  };
  // Wraps at both ends: with three rows, 2 + 1 gives 0, and 0 - 1 gives -1, which at() reads as
  // the last row.
  const moveFocus = (from: number, delta: number) =>
    rows()
      .at((from + delta) % items.length)
      ?.focus();

  return (
    <section
      data-testid="message-queue-panel"
      aria-label={t('messageQueuePanel.panelTitle')}
      className="rounded-card border border-border bg-card"
    >
      <button
        type="button"
        aria-expanded={expanded}
        aria-controls={listId}
        onClick={toggle}
        className="flex h-8 w-full items-center gap-2 rounded-card px-2 text-left text-ui hover:bg-accent/60"
      >
        <Icon name={expanded ? 'chevronDown' : 'chevronRight'} className="text-muted-foreground" />
        <span className="shrink-0 font-medium">{t('messageQueuePanel.panelTitle')}</span>
        <span className="rounded-full border border-border px-1.5 text-tiny tabular-nums">{items.length}</span>
        <QueueHint selected={selected} held={heldByApproval} expanded={expanded} />
      </button>
      {expanded && (
        <ul
          ref={list}
          id={listId}
          data-testid="message-queue-list"
          className="max-h-48 overflow-y-auto px-1 pb-1"
          onFocus={() => (hadFocus.current = true)}
          onBlur={({ relatedTarget }) => {
            // Without a relatedTarget the focus went to no other element, as when its row is
            // removed. The flag then stays up, so that the effect can bring the focus back.
            if (relatedTarget && !list.current?.contains(relatedTarget)) hadFocus.current = false;
          }}
        >
          {items.map((item, at) => (
            <MessageQueueRow
              key={item.id}
              item={item}
              position={at + 1}
              count={items.length}
              moveUpEnabled={isPendingAt(items, at - 1)}
              moveDownEnabled={isPendingAt(items, at + 1)}
              onToggle={() => store.toggleSelect(item.id)}
              onSendNow={() => onSendNow(item)}
              onRemove={() => store.remove(item.id)}
              onEdit={(text) => store.update(item.id, text)}
              onMove={(delta) => move(item, delta)}
              onMoveFocus={(delta) => moveFocus(at, delta)}
            />
          ))}
        </ul>
      )}
      <p role="status" aria-live="polite" className="sr-only">
        {announcement}
      </p>
    </section>
  );
}

/**
 * An index outside the list answers false, which disables moving up from the first row and down
 * from the last.
 */
const isPendingAt = (items: readonly QueuedMessage[], at: number): boolean => {
  const item = items[at];
  return item !== undefined && isPending(item);
};

function QueueHint({ selected, held, expanded }: { selected: number; held: boolean; expanded: boolean }) {
  const { t } = useI18n();
  const shortcut = useShortcutLabel('composer.sendNow');
  // The held hint wins over the collapsed one; an open list that is not held shows neither.
  const hint = held ? t('messageQueuePanel.heldByApprovalHint') : !expanded && t('messageQueuePanel.collapsedHint');
  return (
    <span className={cn('min-w-0 truncate text-meta', held ? 'text-foreground' : 'text-muted-foreground')}>
      {selected > 0 && (
        <span>
          · {t('messageQueuePanel.selectedCount', { count: selected })}
          {shortcut && ` · ${t('messageQueuePanel.cmdEnterHint', { shortcut })}`}{' '}
        </span>
      )}
      {hint && <span {...(held && { 'data-testid': 'message-queue-held-by-approval' })}>· {hint}</span>}
    </span>
  );
}

/** An old message leaves the screen when it leaves the queue, not at the next click on it. */
function useExpiry(store: MessageQueueStore, items: readonly QueuedMessage[]): void {
  useEffect(() => {
    // Messages on their way do not expire. With none pending, Math.min of nothing is Infinity and
    // no timer is set.
    const next = Math.min(...items.filter(isPending).map(({ expiresAt }) => expiresAt));
    if (next === Infinity) return undefined;
    // Reading the items is what drops the expired ones. The store then notifies, the new list runs
    // this effect again, and the timer is set for the next message due.
    const timer = setTimeout(store.getItems, next - Date.now());
    return () => clearTimeout(timer);
  }, [store, items]);
}
