/*
 * Draws one overlay card: a header with icon, title, pager and buttons, then the summary, then a
 * footer with time, source and answers. It keeps no state of its own; expansion, queue position
 * and the running mark come in as props, and clicks go straight to the callbacks. The whole props
 * object is handed on to the pager and to the answer buttons, which pick what they need from it.
 */
import { type ReactNode, useId } from 'react';
import { aboveWebSurfaces } from '../../hooks/web-surface-guard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { Spinner } from '../../kit/spinner.tsx';
import { formatDateTime, formatRelativeTime } from '../../relative-time.ts';

export interface OverlayCardProps {
  kind: 'routine' | 'plugin' | 'app' | 'host';
  title: string;
  summary: string;
  firedAt: string;
  /**
   * While true, the footer shows a spinner and a running text in place of the time.
   */
  running: boolean;
  /** 1-based. */
  queueIndex: number;
  queueTotal: number;
  onPrev?: () => void;
  onNext?: () => void;
  onDismiss: () => void;
  expanded: boolean;
  onExpandedChange: (expanded: boolean) => void;
  onPrimaryAction?: () => void;
  primaryActionLabel?: string;
  dispositions?: { onAccept: () => void; onLater: () => void; onNever: () => void };
  secondaryAction?: { label: string; onClick: () => void };
  pluginId?: string;
  pluginDisplayName?: string;
}

/**
 * Keyed by every kind, so a new kind does not compile until it has an icon.
 */
const icons: Record<OverlayCardProps['kind'], IconName> = {
  routine: 'clock',
  plugin: 'plugin',
  app: 'message',
  host: 'bell',
};

export function OverlayCard(props: OverlayCardProps) {
  const { kind, title, summary, firedAt, running, expanded, onExpandedChange, onDismiss } = props;
  const { t } = useI18n();
  // Ties the section to its heading for screen readers; `useId` keeps the id unique when several
  // cards are on the page.
  const titleId = useId();
  // The display name wins over the id; with neither, the footer ends after the time.
  const source = props.pluginDisplayName ?? props.pluginId;
  // The label says what the next click does, not the present state: an expanded card offers to
  // collapse.
  const toggle = t(expanded ? 'overlayCardRegion.collapse' : 'overlayCardRegion.expand');
  return (
    <section
      ref={aboveWebSurfaces}
      aria-labelledby={titleId}
      data-testid="overlay-card"
      data-kind={kind}
      className="pointer-events-auto flex max-h-full flex-col gap-2 rounded-card border border-border-strong bg-popover px-4 py-3.5 text-popover-foreground shadow-card"
    >
      <header className="flex items-start gap-2">
        <Icon name={icons[kind]} className="mt-0.5 size-[1.15rem]! text-muted-foreground" />
        <h3
          id={titleId}
          className={cn('min-w-0 flex-1 text-read font-semibold', !expanded && 'truncate')}
          title={title}
        >
          {title}
        </h3>
        <QueuePosition {...props} />
        <IconButton
          icon={expanded ? 'chevronDown' : 'chevronUp'}
          label={toggle}
          pressed={expanded}
          onClick={() => onExpandedChange(!expanded)}
        />
        <IconButton icon="close" label={t('overlayCardRegion.dismiss')} onClick={onDismiss} />
      </header>
      <p
        data-selectable=""
        className={cn('text-ui text-pretty', expanded ? 'min-h-0 overflow-y-auto whitespace-pre-line' : 'line-clamp-2')}
      >
        {summary}
      </p>
      <footer className="flex flex-wrap items-center justify-end gap-2">
        <p className="mr-auto flex min-w-0 items-center gap-1.5 text-meta text-muted-foreground">
          {running && <Spinner size={12} />}
          {running ? (
            <span>{t('overlayCardRegion.running')}</span>
          ) : (
            <time dateTime={firedAt} title={readableTime(firedAt)}>
              {formatRelativeTime(firedAt, t)}
            </time>
          )}
          {source && <span className="truncate">{`· ${source}`}</span>}
        </p>
        <span className="flex flex-wrap justify-end gap-2">
          <Answers {...props} />
        </span>
      </footer>
    </section>
  );
}

function Answers({ dispositions, secondaryAction, onPrimaryAction, primaryActionLabel }: OverlayCardProps): ReactNode {
  const { t } = useI18n();
  // Dispositions win: when they are given, the other two actions are not drawn even if set. The
  // primary label then names the accepting button, so a proposal can say what it starts.
  if (dispositions) {
    return (
      <>
        <Button size="sm" variant="ghost" onClick={dispositions.onNever}>
          {t('overlayCardRegion.never')}
        </Button>
        <Button size="sm" variant="outline" onClick={dispositions.onLater}>
          {t('overlayCardRegion.later')}
        </Button>
        <Button size="sm" onClick={dispositions.onAccept}>
          {primaryActionLabel ?? t('overlayCardRegion.confirm')}
        </Button>
      </>
    );
  }
  // Each button depends on its own prop, so a routine card without a session shows none.
  return (
    <>
      {secondaryAction && (
        <Button size="sm" variant="outline" onClick={secondaryAction.onClick}>
          {secondaryAction.label}
        </Button>
      )}
      {onPrimaryAction && (
        <Button size="sm" onClick={onPrimaryAction}>
          {primaryActionLabel ?? t('overlayCardRegion.confirm')}
        </Button>
      )}
    </>
  );
}

function QueuePosition({ queueIndex, queueTotal, onPrev, onNext }: OverlayCardProps): ReactNode {
  const { t } = useI18n();
  // A lone card needs no pager. From two cards on, the arrows stop at the ends: at 1 / 3 only next
  // works, at 3 / 3 only previous.
  if (queueTotal < 2) return null;
  return (
    <span className="flex shrink-0 items-center">
      <IconButton
        icon="chevronLeft"
        label={t('overlayCardRegion.previous')}
        disabled={queueIndex <= 1}
        onClick={onPrev}
      />
      <span aria-live="polite" className="text-meta text-muted-foreground tabular-nums">
        {`${queueIndex} / ${queueTotal}`}
      </span>
      <IconButton
        icon="chevronRight"
        label={t('overlayCardRegion.next')}
        disabled={queueIndex >= queueTotal}
        onClick={onNext}
      />
    </span>
  );
}

interface IconButtonProps {
  icon: IconName;
  label: string;
  /**
   * Must be passed but may be undefined, so the optional pager callbacks can be handed over as
   * they are.
   */
  onClick: (() => void) | undefined;
  disabled?: boolean;
  /**
   * Ends up as `aria-expanded`, so it suits a button that opens and closes something; left out,
   * the attribute is absent as well.
   */
  pressed?: boolean;
}

function IconButton({ icon, label, onClick, disabled = false, pressed }: IconButtonProps) {
  return (
    <Button
      size="icon-xs"
      variant="ghost"
      aria-label={label}
      aria-expanded={pressed}
      title={label}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon name={icon} />
    </Button>
  );
}

/**
 * A time that does not parse, such as '?', gives undefined, and React then leaves the tooltip off
 * instead of formatting an invalid date.
 */
const readableTime = (time: string) => (Number.isNaN(Date.parse(time)) ? undefined : formatDateTime(time));
