/*
 * Draws a conversation as a tree row: its title or a rename field, a toggle if it started others,
 * a pin button and one mark for its most pressing state. A second line follows below when the page
 * or terminal it belonged to is gone. The data arrives as props, while opening, renaming, pinning
 * and expanding go through the shared tree context. Dot serves the rows of pages and terminals
 * too.
 */
import { memo, type ReactNode } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { dragSession } from '../../shell/panes/pane-drag.ts';
import { usePreview } from '../preview/use-preview.ts';
import { sessionName } from '../sessions/session-name.ts';
import type { SessionRow } from '../sessions/sessions-list.ts';
import { InlineRename } from './inline-rename.tsx';
import { useTreeContext } from './tree-context.ts';
import { Guides, RowButton, RowEnd, TreeItem, type TreeItemPlace } from './tree-item.tsx';

export interface SessionRowProps extends TreeItemPlace {
  session: SessionRow;
  /** Nothing for a conversation that started no others. */
  expanded: boolean | undefined;
  /**
   * Gives the row its selected look and aria-current, while aria-selected stays false. It also
   * keeps the title of an archived conversation from being dimmed.
   */
  active: boolean;
  responding: boolean;
  /** How many answers it waits for. */
  waiting: number;
  pinned: boolean;
  /** The section already says so. */
  pinIsPlain: boolean;
  /**
   * While true, the row cannot be dragged and the preview's props are not put on it.
   */
  renaming: boolean;
  /** The page or terminal that the chat belonged to is gone. */
  formerPane: 'terminal' | 'page' | undefined;
}

// One conversation, whoever started it.
export const SessionTreeRow = memo(function SessionTreeRow(props: SessionRowProps) {
  // The rest, `place`, goes whole to TreeItem, but two of its fields are read here as well. The
  // rowKey tells endRename where the focus belongs. The guides are rewritten for the line about
  // the former pane, which is no branch of its own: 'line mid' becomes 'line line', and 'line
  // last' becomes 'line blank'.
  const { session, expanded, active, responding, waiting, pinned, pinIsPlain, renaming, formerPane, ...place } = props;
  const { t } = useI18n();
  const { actions, toggleSession, endRename } = useTreeContext();
  const { id, preview, modifiedAt, unreadSince, archivedAt, family } = session;
  const title = sessionName(session, t);
  // A hook must run on every render, so this is called during a rename too, and its result is
  // merely held back from the row.
  const previewed = usePreview({
    kind: 'conversation',
    title,
    message: preview,
    modifiedAt,
    running: responding,
    waiting: waiting > 0,
  });
  // Only these can be dragged and have a pin button.
  const isMain = family === 'main';
  const unread = Boolean(unreadSince);
  // The label names what a click will do, while aria-pressed on the button tells how things stand
  // now.
  const pinLabel = t(pinned ? 'sidebar.unpinSession' : 'sidebar.pinSession');
  return (
    <>
      <TreeItem
        {...place}
        {...(renaming ? {} : previewed)}
        expanded={expanded}
        selected={active}
        strong={unread || waiting > 0}
        aria-selected={false}
        aria-current={active ? 'page' : undefined}
        data-testid={`sidebar-session-${id}`}
        data-archived={archivedAt ? 'true' : undefined}
        draggable={isMain && !renaming}
        onDragStart={(event) => dragSession(event.dataTransfer, id)}
        onClick={actions.openerOf(session)}
      >
        {renaming ? (
          <InlineRename
            name={title}
            data-testid={`sidebar-session-rename-${id}`}
            onCommit={(name) => actions.renameSession(id, name)}
            onEnd={(focusIsFree) => endRename(place.rowKey, focusIsFree)}
          />
        ) : (
          <span className="flex min-w-0 flex-1 items-center gap-0.5">
            <span className={cn('truncate', archivedAt && !active && 'opacity-60')}>{title}</span>
            {expanded !== undefined && (
              <RowButton
                icon={expanded ? 'chevronDown' : 'chevronRight'}
                label={t(expanded ? 'sidebar.collapseSession' : 'sidebar.expandSession', { title })}
                className="size-5!"
                onClick={() => toggleSession(id)}
              />
            )}
          </span>
        )}
        <RowEnd
          width="w-6"
          buttons={
            isMain && (
              <RowButton
                icon={pinned ? 'unpin' : 'pin'}
                label={pinLabel}
                aria-pressed={pinned}
                onClick={() => actions.togglePin(id, title)}
              />
            )
          }
        >
          <SessionMark {...{ waiting, responding, unread, pinned: pinned && !pinIsPlain }} />
        </RowEnd>
      </TreeItem>
      {formerPane && (
        <div
          role="presentation"
          data-testid={`sidebar-former-pane-${id}`}
          className="-mt-1 flex h-6 items-center gap-1.5 pl-2 text-meta text-muted-foreground"
        >
          <Guides guides={place.guides.replaceAll('mid', 'line').replaceAll('last', 'blank')} />
          <span className="truncate">
            {t(formerPane === 'terminal' ? 'sidebar.formerTerminalChat' : 'sidebar.formerPageChat')}
          </span>
        </div>
      )}
    </>
  );
});

/** The one thing that matters most about a conversation. */
function SessionMark(props: { waiting: number; responding: boolean; unread: boolean; pinned: boolean }): ReactNode {
  // The order of the checks below is the ranking, and the first that holds wins. A conversation
  // that waits for two answers and is also unread shows only the waiting dot.
  const { waiting, responding, unread, pinned } = props;
  const { t } = useI18n();
  if (waiting > 0) {
    // The number is added from two on: 1 gives the plain label, 3 gives the label followed by (3).
    const label = waiting > 1 ? `${t('pendingAnswerDot.label')} (${waiting})` : t('pendingAnswerDot.label');
    return <Dot mark="waiting" className="bg-glass-warning" label={label} />;
  }
  // Stands before unread, so a conversation that is unread and answering shows the spinner, and
  // the dot can appear only when the answer has ended.
  if (responding) {
    return (
      <span
        role="img"
        aria-label={t('sidebar.sessionResponding')}
        title={t('sidebar.sessionResponding')}
        data-mark="responding"
      >
        <Spinner size={12} />
      </span>
    );
  }
  if (unread) return <Dot mark="unread" className="bg-glass-info" label={t('sidebar.sessionUnread')} />;
  // The caller has already taken out the case where the section says it, so a true value here is
  // worth drawing.
  if (pinned) return <Icon name="pin" className="size-3! text-muted-foreground" data-mark="pinned" />;
  return null;
}

/**
 * A dot has no text, so the label is both its accessible name and its tooltip. The size is set
 * here, and the colour comes with className.
 */
export function Dot({ mark, label, className }: { mark: string; label: string; className: string }) {
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      data-mark={mark}
      className={cn('size-2 shrink-0 rounded-full', className)}
    />
  );
}
