/*
 * Lists the memory notices of a conversation, one line for each, with the buttons that fit its
 * state. The text and the skip class come from the lookups in memory-notice-texts, and clicks go
 * back through callbacks with the notice's key. Nothing is kept here: busy, failed and open
 * details are all fields of the notice, so the store behind the callbacks decides what the next
 * render shows.
 */
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { noticeText, skipClassOf } from './memory-notice-texts.ts';
import type { MemoryNotice } from './memory-save-notices.ts';

export interface MemorySaveNoticeListProps {
  notices: readonly MemoryNotice[];
  undo: (key: number) => void;
  dismiss: (key: number) => void;
  toggleDetail: (key: number) => void;
  /** Opens the note of that title. */
  onView?: ((title: string) => void) | undefined;
  /** Has the user say it again; not while they are writing something else. */
  onRetry?: (() => void) | undefined;
  /**
   * Disables the retry of a failed save. In the pane that retry sets the whole draft text, so it
   * would overwrite what is being written.
   */
  composerHasText: boolean;
}

export function MemorySaveNoticeList({ notices, ...rest }: MemorySaveNoticeListProps) {
  if (notices.length === 0) return null;
  return (
    <div data-testid="memory-save-notices" className="flex flex-col">
      {notices.map((notice) => (
        <NoticeLine key={notice.key} notice={notice} {...rest} />
      ))}
    </div>
  );
}

/**
 * Undo and skip retry are two different buttons that may carry the same label: after a failed undo
 * the first one says retry, but it still calls undo with the same key.
 */
function NoticeLine({ notice, ...actions }: Omit<MemorySaveNoticeListProps, 'notices'> & { notice: MemoryNotice }) {
  const { t } = useI18n();
  const { key, state, busy, undoFailed, detailOpen = false } = notice;
  const { key: textKey, title } = noticeText(notice);
  const skipClass = skipClassOf(notice);
  // Without a token there is nothing to send for an undo. After a successful undo the state is no
  // longer 'saved', so the button goes away.
  const canUndo = state.kind === 'saved' && state.result.undoToken !== undefined;
  // A created or updated note can be opened, a deleted one cannot. A refused undo offers the view
  // as well, whatever its reason.
  const hasNote = state.kind === 'not-undone' || (state.kind === 'saved' && state.result.op !== 'deleted');
  return (
    <div role="status" className="text-meta">
      <div className="flex min-h-7 flex-wrap items-center gap-x-1">
        <Icon name="layers" className="mr-1 size-3.5! text-muted-foreground" />
        <span className="min-w-0 truncate text-muted-foreground" title={title}>
          {t(textKey, { title })}
        </span>
        {canUndo && (
          <LineButton disabled={busy} onClick={() => actions.undo(key)}>
            {t(undoFailed ? 'memorySaveNotice.retry' : 'memorySaveNotice.undo')}
          </LineButton>
        )}
        {hasNote && actions.onView && (
          <LineButton onClick={() => actions.onView?.(title)}>{t('memorySaveNotice.view')}</LineButton>
        )}
        {skipClass === 'failed' && actions.onRetry && (
          <LineButton disabled={actions.composerHasText} onClick={actions.onRetry}>
            {t('memorySaveNotice.retry')}
          </LineButton>
        )}
        {skipClass && skipClass !== 'nothing' && (
          <LineButton aria-expanded={detailOpen} onClick={() => actions.toggleDetail(key)}>
            {t('memorySaveNotice.details')}
          </LineButton>
        )}
        <button
          type="button"
          aria-label={t('memorySaveNotice.dismiss')}
          title={t('memorySaveNotice.dismiss')}
          onClick={() => actions.dismiss(key)}
          className="flex size-6 items-center justify-center rounded-control text-muted-foreground hover:bg-accent/60"
        >
          <Icon name="close" className="size-3.5!" />
        </button>
      </div>
      {detailOpen && skipClass && (
        <p className="pb-1 pl-5.5 text-muted-foreground text-pretty">{t(`memorySaveNotice.detail.${skipClass}`)}</p>
      )}
    </div>
  );
}

/**
 * The props are spread last, so a className given by a caller would replace the compact one
 * instead of adding to it.
 */
function LineButton(props: Parameters<typeof Button>[0]) {
  return <Button variant="ghost" size="sm" className="h-6! px-1.5! text-meta!" {...props} />;
}
