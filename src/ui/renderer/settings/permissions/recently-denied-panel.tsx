/*
 * Shows refused tool calls as cards with a button to run one again, either inline or inside a
 * dialog. The panel creates its own store once, reads it through useSyncExternalStore and starts
 * the loading in an effect, so entries, failure and the running call arrive as one snapshot. The
 * dialog is a thin wrapper that closes itself as soon as a rerun is started.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Dialog, DialogContent } from '../../kit/dialog.tsx';
import { permissionApi } from '../../chat/pane/status/permission-api.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RecentlyDenied } from './recently-denied.ts';

interface RecentlyDeniedPanelProps {
  /**
   * When false, the panel renders nothing as long as there are neither entries nor a failure to
   * report.
   */
  showEmpty?: boolean;
  /**
   * Called right after a rerun is started, without waiting for how it ends.
   */
  onRerun?: () => void;
}

/** Calls of tools that were refused lately. The user may have one run after all. */
export function RecentlyDeniedPanel({ showEmpty = false, onRerun }: RecentlyDeniedPanelProps) {
  const { t, locale } = useI18n();
  // The initialiser function keeps one store for the life of the component. A store built in the
  // render body would be new each time, and its entries would be lost.
  const [denied] = useState(() => new RecentlyDenied(permissionApi()));
  const { entries, failed, running } = useSyncExternalStore(denied.subscribe, denied.getSnapshot);
  // The cleanup that follow returns, if there is one, ends the subscription on unmount.
  useEffect(() => denied.follow(), [denied]);

  // Stands after the hooks, because they must run on each render whatever is shown.
  if (entries.length === 0 && !failed && !showEmpty) return null;
  return (
    <div className="flex flex-col gap-3" data-testid="recently-denied">
      <h3 className="text-read font-semibold">{t('recentlyDenied.title')}</h3>
      <p className="text-muted-foreground text-pretty">{t('recentlyDenied.description')}</p>
      {failed && <ErrorLine>{t('recentlyDenied.error')}</ErrorLine>}
      {entries.length === 0 && <p>{t('recentlyDenied.empty')}</p>}
      {entries.map(({ id, toolName, ts, reason, inputSummary, rerunAvailable }) => (
        <article key={id} className="flex flex-col gap-2 rounded-card border border-border p-3">
          <header className="flex items-baseline gap-2">
            <h4 className="min-w-0 flex-1 truncate font-medium">{toolName}</h4>
            <time dateTime={ts} className="text-meta text-muted-foreground">
              {new Date(ts).toLocaleString(locale)}
            </time>
          </header>
          <p className="text-pretty">{reason}</p>
          {inputSummary && (
            <pre
              data-selectable
              className="max-h-32 overflow-y-auto rounded-control bg-code-bg p-2 text-meta wrap-anywhere whitespace-pre-wrap"
            >
              {inputSummary}
            </pre>
          )}
          <footer className="flex flex-wrap items-center gap-2">
            <Button
              size="sm"
              variant="outline"
              disabled={!rerunAvailable || running !== undefined}
              onClick={() => {
                // Not awaited: the call into the bridge has to begin within this click, and the
                // callback below may already close the dialog around the panel.
                void denied.rerun(id);
                onRerun?.();
              }}
            >
              {t('recentlyDenied.rerun')}
            </Button>
            <span className="min-w-0 flex-1 text-meta text-muted-foreground">
              {t(rerunAvailable ? 'recentlyDenied.freshApproval' : 'recentlyDenied.unavailable')}
            </span>
          </footer>
        </article>
      ))}
    </div>
  );
}

interface RecentlyDeniedDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function RecentlyDeniedDialog({ open, onOpenChange }: RecentlyDeniedDialogProps) {
  const { t } = useI18n();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        size="medium"
        className="max-h-[80vh]!"
        title={<span className="sr-only">{t('recentlyDenied.title')}</span>}
        description={<span className="sr-only">{t('recentlyDenied.description')}</span>}
      >
        <RecentlyDeniedPanel showEmpty onRerun={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}
