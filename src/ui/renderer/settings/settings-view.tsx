/*
 * Lays out the settings: the navigation, the page of the open tab, a failed save above it and a
 * toast over them. The form and the toast are held here and lent to the pages through the context,
 * so they outlast a change of tab, while the page itself is built anew.
 */
import { Suspense, useCallback, useMemo } from 'react';
import type { SettingsTab } from '../../../shared/settings/settings-tabs.ts';
import { useI18n } from '../i18n-provider.tsx';
import { EmptyState } from '../kit/empty-state.tsx';
import { ErrorBoundary } from '../kit/error-boundary.tsx';
import { Icon } from '../kit/icon.tsx';
import { SettingsSavedToast } from '../notices/settings-notices.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { SETTINGS_TAB_LABELS } from '../sidebar/places/view-labels.ts';
import type { SettingsForm } from './form/settings-form.ts';
import { useSettingsForm, useSettingsOrchestration } from './form/use-settings-orchestration.ts';
import { SettingsNav } from './settings-nav.tsx';
import { type SettingsPage, SettingsPageContext } from './settings-page.ts';
import { useSettingsToast } from './settings-saved-toast.ts';
import { SETTINGS_PAGES } from './tabs.ts';
import { useSettingsTab } from './use-settings-tab.ts';

export default function SettingsView() {
  const { t } = useI18n();
  const [tab, showTab] = useSettingsTab();
  const { toast, notify, dismiss } = useSettingsToast();
  const openTab = useCallback(
    (next: SettingsTab) => {
      dismiss(); // it is about the page that is left
      showTab(next);
    },
    [dismiss, showTab],
  );
  // `given` is spread last, so a page can replace the usual message or add an action.
  const notifySaved = useMemo<SettingsPage['notifySaved']>(
    () => (given) => notify({ severity: 'success', message: t('settingsContent.saved'), ...given }),
    [notify, t],
  );
  // The wrapper drops whatever the form may pass to its callback, which `notifySaved` would
  // otherwise take for a toast.
  const form = useSettingsOrchestration(useWindowService('api'), () => notifySaved());
  // The same object is kept while its parts stay the same, so a toast that comes or goes does not
  // by itself render the readers of the context again.
  const page = useMemo<SettingsPage>(
    () => ({ form, notify, notifySaved, openTab }),
    [form, notify, notifySaved, openTab],
  );
  const View = SETTINGS_PAGES[tab]?.view;
  // The key on the content makes React build it anew for each tab: scrolling starts at the top,
  // and an error caught on one page does not stay for the next.
  return (
    <SettingsPageContext value={page}>
      <div className="@container relative size-full">
        <SettingsSavedToast toast={toast} onDismiss={dismiss} />
        <div className="flex size-full flex-col @min-[42rem]:flex-row">
          <SettingsNav tab={tab} onOpen={openTab} />
          <div key={tab} data-testid="settings-content" className="min-h-0 min-w-0 flex-1 overflow-y-scroll">
            <div className="mx-auto max-w-[44rem] pt-5 pr-[calc(1rem-var(--scrollbar-size))] pb-12 pl-4 @min-[42rem]:px-8">
              <SaveError form={form} />
              <ErrorBoundary boundaryName={`settings:${tab}`} onReset={() => {}}>
                <Suspense>{View ? <View /> : <MissingPage name={t(SETTINGS_TAB_LABELS[tab])} />}</Suspense>
              </ErrorBoundary>
            </div>
          </div>
        </div>
      </div>
    </SettingsPageContext>
  );
}

function SaveError({ form }: { form: SettingsForm }) {
  const { t } = useI18n();
  const { lastSaveError } = useSettingsForm(form);
  if (!lastSaveError) return null;
  // The error names its own tab, since the form outlasts a change of tab and the failed save may
  // belong to a page that is no longer open.
  const { tab, message } = lastSaveError;
  return (
    <div
      role="alert"
      data-testid="settings-save-error"
      className="mb-6 flex gap-2 rounded-card border border-destructive/25 bg-destructive/8 px-3 py-2"
    >
      <Icon name="alert" className="mt-0.5 text-destructive" />
      <div className="min-w-0">
        <p className="font-medium">{t('settingsContent.saveErrorMessage', { tab: t(SETTINGS_TAB_LABELS[tab]) })}</p>
        <p className="text-pretty">{message}</p>
      </div>
    </div>
  );
}

function MissingPage({ name }: { name: string }) {
  const { t } = useI18n();
  return <EmptyState className="px-0!" title={name} description={t('settingsContent.pageMissing')} />;
}
