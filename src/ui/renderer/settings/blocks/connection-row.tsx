/*
 * Draws one connection as a row that opens and closes. The row keeps no state of its own: the
 * parent passes expanded and changes it when onToggle is called. The state prop picks a dot and a
 * translated text from one table, and the body below is rendered only while the row is open.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';

export type ConnectionState = 'connected' | 'pending' | 'needs-setup' | 'attention' | 'off';

/**
 * The Record type demands an entry for each ConnectionState, so a new state does not compile until
 * it has a text and a dot. The dot is hidden from screen readers; the text carries the meaning.
 */
const STATES: Readonly<Record<ConnectionState, { labelKey: string; dot: string }>> = {
  connected: { labelKey: 'settingsContent.stateConnected', dot: 'bg-success' },
  pending: { labelKey: 'settingsContent.statePending', dot: 'bg-info' },
  'needs-setup': { labelKey: 'settingsContent.stateNeedsSetup', dot: 'border border-ui-line' },
  attention: { labelKey: 'settingsContent.stateAttention', dot: 'bg-destructive' },
  off: { labelKey: 'settingsContent.stateOff', dot: 'border border-ui-line' },
};

interface ConnectionRowProps {
  rowId: string;
  label: ReactNode;
  /**
   * With undefined the row shows neither dot nor text. That differs from 'off', which shows both.
   */
  state: ConnectionState | undefined;
  /**
   * A plain string also becomes the tooltip, so that an endpoint cut off by the narrow row can
   * still be read in full. Other nodes get no tooltip.
   */
  endpoint?: ReactNode;
  /**
   * Stands below the header and stays visible while the row is closed, unlike the children.
   */
  note?: ReactNode;
  badges?: ReactNode;
  /** A button beside the row's own. */
  action?: ReactNode;
  expanded: boolean;
  onToggle: () => void;
  /** Shown while the row is open. */
  children: ReactNode;
}

/**
 * Turns a row id into an element id that aria-controls can refer to. That attribute separates ids
 * by spaces, so a space within one would split it. For example, 'local:my model' ends in
 * 'local-my-model'.
 */
const bodyId = (rowId: string) => `connection-row-body-${rowId.replace(/[^\w-]/g, '-')}`;

/**
 * The action is a sibling of the toggle button, because HTML does not allow a button inside a
 * button and a click on the action must not toggle the row. Closing the row unmounts the children,
 * so state they hold themselves is lost; aria-controls is dropped at the same time, as its target
 * is gone.
 */
export function ConnectionRow(props: ConnectionRowProps) {
  const { rowId, label, state, endpoint, note, badges, action, expanded, onToggle, children } = props;
  const { t } = useI18n();
  return (
    <div data-testid={`connection-row:${rowId}`} className="border-t border-border-subtle first:border-t-0">
      <div className={cn('flex items-center gap-1 pr-2', !expanded && 'hover:bg-accent/60')}>
        <button
          type="button"
          aria-expanded={expanded}
          aria-controls={expanded ? bodyId(rowId) : undefined}
          onClick={onToggle}
          className="focus-inside flex min-h-11 min-w-0 flex-1 items-center gap-3 py-1.5 pl-3 text-left"
        >
          <span className="min-w-0 flex-1">
            <span className="flex flex-wrap items-center gap-x-2 gap-y-1">
              <span className="font-medium">{label}</span>
              {badges}
            </span>
            {endpoint && (
              <span
                title={typeof endpoint === 'string' ? endpoint : undefined}
                className="block truncate font-mono text-meta text-muted-foreground"
              >
                {endpoint}
              </span>
            )}
          </span>
          {state && (
            <span
              className={cn(
                'flex shrink-0 items-center gap-1.5 text-meta',
                state === 'attention' ? 'text-destructive' : 'text-muted-foreground',
              )}
            >
              <span aria-hidden="true" className={cn('size-1.5 rounded-full', STATES[state].dot)} />
              {t(STATES[state].labelKey)}
            </span>
          )}
          <Icon
            name="chevronRight"
            className={cn('text-muted-foreground transition-transform', expanded && 'rotate-90')}
          />
        </button>
        {action}
      </div>
      {note && <div className="flex flex-col gap-1 px-3 pb-2 text-meta text-muted-foreground">{note}</div>}
      {expanded && (
        <div id={bodyId(rowId)} className="flex flex-col gap-4 px-3 pt-1 pb-4">
          {children}
        </div>
      )}
    </div>
  );
}
