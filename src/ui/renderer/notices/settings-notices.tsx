/*
 * Two pieces for the settings view: a button that lifts the silencing of notices, and a toast that
 * is both spoken and shown. The first works on the shared service, while the second draws what it
 * is given and leaves dismissal to its owner.
 */
import { useSyncExternalStore } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { NoticeLiveRegions } from './notice-live-regions.tsx';
import { StatusToast } from './status-toast.tsx';
import type { Toast } from './toast.ts';

/** Brings back the notices that the user has silenced. */
export function ShowHiddenNoticesControl() {
  const { t } = useI18n();
  const silenced = useWindowService('suppressedNoticeKinds');
  // Subscribed, so the button goes dead as soon as `forgetAll` has emptied the list.
  const isEmpty = useSyncExternalStore(silenced.subscribe, silenced.isEmpty);
  return (
    <div className="flex flex-col items-start gap-2">
      <p className="text-ui text-muted-foreground">{t('notices.showHiddenHint')}</p>
      <Button
        variant="outline"
        size="sm"
        data-testid="show-hidden-notices"
        disabled={isEmpty}
        onClick={silenced.forgetAll}
      >
        {t('notices.showHiddenAgain')}
      </Button>
    </div>
  );
}

/** Says over the settings that a change was kept, or was not. */
export function SettingsSavedToast({ toast, onDismiss }: { toast: Toast | null; onDismiss: (toast: Toast) => void }) {
  // The live regions are drawn without a toast too, ready for the first message. With no
  // `errorToast` given, an error goes to the assertive region. The toast is keyed by its id, so a
  // new one is mounted afresh and plays its entrance again.
  return (
    <>
      <NoticeLiveRegions toast={toast} />
      {toast && (
        <div
          key={toast.id}
          data-testid="settings-saved-toast"
          className="pointer-events-none absolute inset-x-4 top-4 z-60 flex animate-menu-in justify-center *:pointer-events-auto"
        >
          <StatusToast toast={toast} onDismiss={onDismiss} wrap className="w-fit! max-w-96!" />
        </div>
      )}
    </>
  );
}
