/*
 * Renders one assistant entry of the transcript, either as Markdown or, when the program itself
 * reports something, as a notice. Marks for an interrupted answer follow the text, and the entry
 * that closes a turn also gets the row of actions and the turn's cost. What the actions do comes
 * from contexts: handlers, read-only setting and starred state are all supplied from outside. An
 * action without its handler is simply not drawn.
 */
import { memo, use } from 'react';
import { parseTabId } from '../../../../../shared/main-layout.ts';
import type { AssistantEntry } from '../../../../../shared/transcript-entries.ts';
import type { TurnSummary } from '../../../../../shared/turn-summary.ts';
import { useNativeContextMenu } from '../../../hooks/native-menus.ts';
import { type I18n, useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon } from '../../../kit/icon.tsx';
import { WindowServicesContext } from '../../../shell/window-services.ts';
import { Markdown } from '../markdown/markdown.tsx';
import {
  type EntryRef,
  StarredContext,
  TranscriptActionsContext,
  TranscriptSettingsContext,
} from '../transcript-context.ts';
import { CopyAction, MessageAction, MessageActions } from './message-actions.tsx';
import { TurnCost } from './turn-cost.tsx';

export interface AssistantCardProps {
  entry: AssistantEntry;
  idx: number;
  /** The last answer of its turn, under which the turn's actions stand. */
  closesTurn?: boolean;
  /**
   * Retry is offered only here, under the closing answer of the last turn.
   */
  isLastTurn?: boolean;
  /**
   * Used only together with closesTurn: it supplies the note about the length limit and the cost
   * beside the actions.
   */
  summary?: TurnSummary | undefined;
}

/**
 * Memoised, so a change to one entry need not redraw the others; this holds as long as the props
 * of unchanged entries keep their identity.
 */
export const AssistantCard = memo(function AssistantCard(props: AssistantCardProps) {
  const { entry, idx, closesTurn = false, isLastTurn = false, summary } = props;
  const { t } = useI18n();
  const openMenu = useNativeContextMenu();
  // interruptedBy matters only when interrupted is set: 'host-exit' has its own wording, and any
  // other value gets the general badge.
  const { text, streaming, interrupted, interruptedBy } = entry;
  // Either sign is enough. A notice skips Markdown and the copy menu, and loses the feedback
  // buttons further down.
  const isNotice = entry.systemNotice !== undefined || entry.terminalError === true;
  // Heading for screen readers only; a translation that is empty leaves the heading out.
  const title = streaming ? t('assistantCard.titleStreaming') : t('assistantCard.title');
  return (
    <section className="group/message min-w-0">
      {title && <h3 className="sr-only">{title}</h3>}
      {isNotice ? (
        <SystemNotice entry={entry} />
      ) : (
        <div
          data-search-text=""
          onContextMenu={(event) =>
            openMenu(event, 'command-item', { 'command.copy': () => void navigator.clipboard.writeText(text) })
          }
        >
          <Markdown text={text} streaming={streaming} />
        </div>
      )}
      {interrupted && (
        <p className="mt-2 flex items-center gap-1 text-meta text-muted-foreground">
          <Icon name="stop" className="size-3!" />
          {interruptedBy === 'host-exit'
            ? t('assistantCard.interruptedByHostExitBadge')
            : t('assistantCard.interruptedBadge')}
        </p>
      )}
      {closesTurn && summary?.cutAtLengthLimit && (
        <p className="mt-2 text-meta text-muted-foreground">{t('assistantCard.cutAtLengthLimit')}</p>
      )}
      {closesTurn && (
        <AnswerActions entryRef={{ entry, idx }} isLastTurn={isLastTurn} summary={summary} isNotice={isNotice} />
      )}
    </section>
  );
});

interface AnswerActionsProps {
  /**
   * Entry and index together, the form in which the action handlers and the starred lookup expect
   * an answer.
   */
  entryRef: EntryRef<AssistantEntry>;
  isLastTurn: boolean;
  isNotice: boolean;
  summary: TurnSummary | undefined;
}

function AnswerActions({ entryRef, isLastTurn, isNotice, summary }: AnswerActionsProps) {
  const { t } = useI18n();
  const { isReadOnly } = use(TranscriptSettingsContext);
  const actions = use(TranscriptActionsContext);
  // The context holds a function and not a set, so it is asked about this entry on each render.
  const isStarred = use(StarredContext)(entryRef);
  const { text, messageId } = entryRef.entry;
  // In read-only mode all four handlers become undefined, which removes their buttons at once.
  // Copying and the turn's cost do not depend on them and remain.
  const { onFork, onToggleStar, onFeedback, onRetryEffort } = isReadOnly ? {} : actions;
  // Fork, star and feedback need a message id to refer to, so they wait until the entry has one.
  // Retry does not check it.
  const isKnown = messageId !== undefined;
  return (
    <MessageActions className="-ml-1">
      {text && <CopyAction text={text} label={t('assistantCard.copyButton')} />}
      {onFork && isKnown && (
        <MessageAction icon="fork" label={t('assistantCard.forkButton')} onClick={() => onFork(entryRef)} />
      )}
      {onToggleStar && isKnown && (
        <MessageAction
          icon={isStarred ? 'unpin' : 'pin'}
          label={isStarred ? t('assistantCard.unstarButton') : t('assistantCard.starButton')}
          pressed={isStarred}
          onClick={() => onToggleStar(entryRef)}
        />
      )}
      {onFeedback && isKnown && !isNotice && (
        <>
          <MessageAction
            icon="good"
            label={t('assistantCard.goodAnswerButton')}
            onClick={() => onFeedback(entryRef, 'good')}
          />
          <MessageAction
            icon="bad"
            label={t('assistantCard.badAnswerButton')}
            onClick={() => onFeedback(entryRef, 'bad')}
          />
        </>
      )}
      {onRetryEffort && isLastTurn && (
        <MessageAction icon="refresh" label={t('assistantCard.retryButton')} onClick={() => onRetryEffort(entryRef)} />
      )}
      {summary && <TurnCost summary={summary} />}
    </MessageActions>
  );
}

/** Not an answer: the program says why there is none. */
function SystemNotice({ entry }: { entry: AssistantEntry }) {
  const { t } = useI18n();
  // May be missing, in which case the notice still names the pane but offers no button to open it.
  const { surfaceCommands } = use(WindowServicesContext);
  // An entry without a time counts as created at 0, so once marked as restored it is treated as
  // old.
  const { text, createdAt = 0, noticePaneTabId } = entry;
  // Compares the entry's time with the moment this page started. A restored notice from before
  // that moment is drawn quietly, with a badge and without the alert role, so screen readers do
  // not announce it as new. One that arose after the start keeps the alert, even if its entry was
  // loaded again.
  const restored = entry.restored && createdAt < performance.timeOrigin; // and not just read again
  return (
    <div
      role={restored ? undefined : 'alert'}
      data-search-text=""
      className={cn(
        'flex gap-2 rounded-card border px-3 py-2 text-ui',
        restored ? 'border-border-subtle' : 'border-destructive/25 bg-destructive/8',
      )}
    >
      <Icon name="alert" className={cn('mt-0.5', restored ? 'text-muted-foreground' : 'text-destructive')} />
      <div data-selectable="" className="min-w-0 flex-1">
        <p className="font-medium">{noticeTitle(entry, t)}</p>
        {text && <p className="wrap-anywhere whitespace-pre-wrap">{text}</p>}
        {restored && <p className="text-meta text-muted-foreground">{t('assistantCard.restoredNoticeBadge')}</p>}
        {noticePaneTabId && (
          <p className="mt-1 flex flex-wrap items-center gap-2">
            {t('assistantCard.conversationOpenInPane', { surface: surfaceName(noticePaneTabId, t) })}
            {surfaceCommands && (
              <Button size="sm" variant="outline" onClick={() => surfaceCommands.open(noticePaneTabId)}>
                {t('assistantCard.openPaneChat')}
              </Button>
            )}
          </p>
        )}
      </div>
    </div>
  );
}

/**
 * The specific notices are tested first, so a context error that also ended the turn keeps its
 * precise title. Any other notice is called an operation error if terminalError is set, and gets
 * the general title if not.
 */
function noticeTitle({ systemNotice, terminalError }: AssistantEntry, t: I18n['t']): string {
  if (systemNotice === 'context-error') return t('assistantCard.systemNoticeContextError');
  if (systemNotice === 'stream-error') return t('assistantCard.systemNoticeStreamError');
  return terminalError ? t('assistantCard.systemNoticeOperationError') : t('assistantCard.systemNotice');
}

function surfaceName(tabId: string, t: I18n['t']): string {
  // An id that cannot be parsed has no kind and ends up with the "other" name, so the notice still
  // reads as a full sentence.
  const kind = parseTabId(tabId)?.kind;
  if (kind === 'terminal') return t('assistantCard.paneTerminal');
  return kind === 'browser' ? t('assistantCard.panePage') : t('assistantCard.paneOther');
}
