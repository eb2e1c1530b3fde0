/*
 * Renders a `PanelNotice` as a line with a close button and, for a deletion that can be undone, an
 * undo button. Clicks go straight to `MemoryChanges`, whose next state brings the next notice.
 */
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import type { MemoryChanges, PanelNotice } from './memory-changes.ts';

interface MemoryPanelNoticeProps {
  notice: PanelNotice;
  busy: boolean;
  changes: Pick<MemoryChanges, 'undo' | 'dismiss'>;
}

/** What came of the last change, and the way back. */
export function MemoryPanelNotice({ notice, busy, changes }: MemoryPanelNoticeProps) {
  const { t } = useI18n();
  // The status role lets screen readers announce the text without moving the focus. After a failed
  // undo the notice still has its token, so the same button serves as the retry. `dismiss` can be
  // passed on bare because it is an arrow function bound to its instance.
  return (
    <div
      role="status"
      data-testid="memory-panel-notice"
      className="mx-3 mb-2 flex items-center gap-2 rounded-control border border-border px-2 py-1 text-ui"
    >
      <span className="min-w-0 flex-1">{textOf()}</span>
      {notice.kind === 'deleted' && notice.undoToken && (
        <Button
          size="sm"
          variant="outline"
          disabled={busy}
          onClick={() => void changes.undo(notice.title, notice.undoToken!)}
        >
          {t('memorySaveNotice.undo')}
        </Button>
      )}
      <Button size="icon-xs" variant="ghost" aria-label={t('memorySaveNotice.dismiss')} onClick={changes.dismiss}>
        <Icon name="close" />
      </Button>
    </div>
  );

  // Messages arrive already translated; for deletions the text is chosen here.
  function textOf(): string {
    if (notice.kind === 'message') return notice.text;
    const { title, undoFailed } = notice;
    return t(undoFailed ? 'memorySaveNotice.undoFailed' : 'memorySaveNotice.deleted', { title });
  }
}
