/*
 * Draws the bell with its mark for unread notices and waiting approvals, and the popover that
 * lists them. Notices come from the center by subscription, and the rows report back through
 * callbacks. Opening marks the notices as read and holds back toasts; closing lets the toasts go
 * on. The function that ends the hold also serves as the open state, so the two can't disagree.
 */
import { use, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../kit/popover.tsx';
import { formatDateTime, formatRelativeTime } from '../relative-time.ts';
import { useWindowService, WindowServicesContext } from '../shell/window-services.ts';
import { noticeNeighboursOf } from './neighbours.ts';
import type { Notice, NotificationRef } from './notice.ts';
import type { NoticeCenter } from './notice-center.ts';
import { severityDot } from './severity.ts';

/**
 * The sources that have a translated name. A notice of another source shows its time alone,
 * without a label.
 */
const SOURCES = ['window', 'banner', 'system', 'routine', 'plugin', 'alert', 'turn-end'];
/**
 * A subscription that does nothing, for a window without approvals. It stands outside the
 * component because a new function at each render would make React subscribe again.
 */
const silent = () => () => {};

export interface NotificationHistoryProps {
  history: NoticeCenter;
  /**
   * Answers undefined where there is nothing to open; the message is then plain text and not a
   * button.
   */
  openerOf: (notification: NotificationRef | undefined) => (() => void) | undefined;
}

/** The bell of the title band, and behind it all notices since the window opened. */
export function NotificationHistory({ history, openerOf }: NotificationHistoryProps) {
  const { t } = useI18n();
  const toasts = useWindowService('toasts');
  const { workApprovals } = noticeNeighboursOf(use(WindowServicesContext));
  const notices = useSyncExternalStore(history.subscribe, history.getSnapshot);
  // Without the approvals service the count is 0 and its part of the popover is left out.
  const approvals = useSyncExternalStore(workApprovals?.subscribe ?? silent, () => workApprovals?.getSnapshot() ?? 0);
  // Set while the popover is open, undefined while it is closed.
  const [release, setRelease] = useState<() => void>();
  const unread = notices.filter(({ read }) => !read).length;
  // Decides on the dot and the longer label. With 1 approval and 3 unread the dot has the warning
  // colour, with 0 and 3 the info colour.
  const waiting = approvals > 0 || unread > 0;

  // Runs for the bell, for a dismissal by the popover and for `close`. A hold from before is
  // released ahead of taking a new one, so two opens in a row don't leave one behind.
  const toggle = (open: boolean) => {
    history.setOpen(open);
    release?.();
    const next = open ? toasts.hold() : undefined; // what comes now is seen in the list
    // Wrapped in a function because React calls a function given to a state setter. Passing `next`
    // itself would release the hold at once and store its result.
    setRelease(() => next);
  };
  // Goes through `toggle`, so that closing from a row also releases the toasts and tells the
  // center that the list is shut.
  const close = () => toggle(false);
  // The longer label carries both counts, since the dot is hidden from screen readers.
  const label = waiting ? t('notificationCenter.label', { approvals, unread }) : t('notificationCenter.title');

  return (
    <Popover open={release !== undefined} onOpenChange={toggle}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          className="relative size-8! px-0!"
          aria-label={label}
          title={label}
          data-testid="notification-history"
        >
          <Icon name="bell" />
          {waiting && (
            <span
              aria-hidden="true"
              className={cn(
                'absolute top-1.75 right-1.75 size-1.5 rounded-full ring-2 ring-ground',
                approvals > 0 ? 'bg-warning' : 'bg-info',
              )}
            />
          )}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="end"
        aria-label={t('notificationCenter.title')}
        data-testid="notification-history-popover"
        className="flex max-h-[min(32rem,var(--radix-popover-content-available-height))] w-96! flex-col p-0!"
      >
        {workApprovals && <workApprovals.view onDone={close} />}
        <div className="flex h-10 shrink-0 items-center justify-between gap-2 pr-2 pl-4">
          <h2 className="font-medium">{t('notificationCenter.notices')}</h2>
          {notices.length > 0 && (
            <Button
              variant="ghost"
              className="h-7! px-2! text-muted-foreground!"
              data-testid="notification-history-clear-all"
              onClick={history.clearAll}
            >
              {t('notificationCenter.clearAll')}
            </Button>
          )}
        </div>
        {notices.length === 0 ? (
          <p className="px-4 pb-4 text-muted-foreground">{t('notificationCenter.empty')}</p>
        ) : (
          <ul className="min-h-0 overflow-y-auto border-t border-border-subtle py-1">
            {notices.map((notice) => (
              <NoticeRow
                key={notice.id}
                notice={notice}
                open={openerOf(notice.notification)}
                onClear={history.clear}
                onDone={close}
              />
            ))}
          </ul>
        )}
      </PopoverContent>
    </Popover>
  );
}

interface NoticeRowProps {
  notice: Notice;
  open: (() => void) | undefined;
  /**
   * Removes the one notice and leaves the popover open, unlike opening it or running one of its
   * actions.
   */
  onClear: (id: string) => void;
  onDone: () => void;
}

/**
 * One line of the list: the message, its source and age, the actions and a button to clear it. It
 * keeps no state; what it shows follows from the record.
 */
function NoticeRow({ notice, open, onClear, onDone }: NoticeRowProps) {
  const { t } = useI18n();
  // Actions are optional, and a hidden banner has an empty list. Both draw no buttons.
  const { id, severity, message, createdAt, source, actions = [] } = notice;
  // Closes the popover first and then acts, so what `run` opens doesn't appear beneath the list,
  // and toasts are no longer held when it starts.
  const leave = (run: () => void) => () => {
    onDone();
    run();
  };
  return (
    <li data-testid={`notification-${id}`} className="group flex gap-2 py-2 pr-2 pl-4">
      <span aria-hidden="true" className={cn('mt-1.5 size-1.5 shrink-0 rounded-full', severityDot[severity])} />
      <div className="min-w-0 flex-1">
        {open ? (
          <button
            type="button"
            onClick={leave(open)}
            className="focus-inside block w-full rounded-code text-left text-pretty underline-offset-3 hover:underline"
          >
            {message}
          </button>
        ) : (
          <p data-selectable="" className="text-pretty">
            {message}
          </p>
        )}
        <p className="text-meta text-muted-foreground">
          {SOURCES.includes(source) && <span>{t(`notificationCenter.source.${source}`)} · </span>}
          <time dateTime={new Date(createdAt).toISOString()} title={formatDateTime(createdAt)}>
            {formatRelativeTime(createdAt, t)}
          </time>
        </p>
        {actions.length > 0 && (
          <div className="mt-1 flex flex-wrap gap-1">
            {actions.map(({ key, label, disabled, run }) => (
              <Button
                key={key ?? label}
                variant="outline"
                className="h-7! px-2.5!"
                disabled={disabled}
                onClick={leave(run)}
              >
                {label}
              </Button>
            ))}
          </div>
        )}
      </div>
      <Button
        variant="ghost"
        size="icon-xs"
        className="text-muted-foreground! opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
        aria-label={t('notificationCenter.clear', { message })}
        title={t('notificationCenter.clear', { message })}
        onClick={() => onClear(id)}
      >
        <Icon name="close" />
      </Button>
    </li>
  );
}
