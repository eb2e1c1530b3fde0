/*
 * Draws the settings page for web search and for the way external addresses open. The search
 * engine and its API key go through the shared settings form: choosing an engine saves at once,
 * while a typed key waits in the form until it is submitted. The key section is there just for an
 * engine that needs a key. The choice for addresses bypasses the form: it has its own state,
 * patches the settings directly and follows changes through a settings listener.
 */
import { useId, useState } from 'react';
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { isWebViewPreferredFlow, WEB_VIEW_PREFERRED_FLOWS } from '../../../../shared/settings/choices.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Input, Label } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { Badge } from '../blocks/badge.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';

interface SearchEngine {
  /**
   * Compared with the form's `webSearchProvider` and handed to `deleteWebApiKey`, so it has to
   * match the stored value.
   */
  id: string;
  label: string;
  needsKey: boolean;
  /**
   * Seen in the empty key field as long as no key is stored.
   */
  keyPlaceholder: string;
}

/**
 * The order is that of the radio buttons, and the first entry also stands in for a provider that
 * is not listed.
 */
const ENGINES: readonly SearchEngine[] = [
  { id: 'duckduckgo', label: 'DuckDuckGo', needsKey: false, keyPlaceholder: '' },
  { id: 'tavily', label: 'Tavily', needsKey: true, keyPlaceholder: 'tvly-…' },
  { id: 'serper', label: 'Serper', needsKey: true, keyPlaceholder: '' },
];

export default function WebTab() {
  const { t } = useI18n();
  const { form } = useSettingsPage();
  const { fields, settings } = useSettingsForm(form);
  // A provider such as 'other' finds no entry and falls back to 'duckduckgo', which needs no key,
  // so no key section is drawn. The radio buttons still get the form's own value, not this
  // fallback.
  const engine = ENGINES.find(({ id }) => id === fields.webSearchProvider) ?? ENGINES[0]!;
  return (
    <>
      <SettingsPageHeader title={t('webTab.pageTitle')} description={t('webTab.pageDescription')} />
      <SettingsSection
        anchor="web-search-engine"
        title={t('webTab.searchEngineTitle')}
        badge={<Badge>{t('webTab.immediateApplyBadge')}</Badge>}
      >
        <RadioButtons
          label={t('webTab.searchEngineTitle')}
          disabled={!settings}
          value={fields.webSearchProvider}
          onChange={(id) => {
            // The choice has to be in the form before the save, which is told the tab but not the
            // value.
            form.chooseWebSearchProvider(id);
            void form.saveSettingsTab('web');
          }}
          options={ENGINES.map(({ id, label }) => ({ value: id, label }))}
        />
      </SettingsSection>
      {engine.needsKey && <SearchKeySection key={engine.id} engine={engine} />}
      <ExternalAddressSection />
    </>
  );
}

/**
 * The parent keys this section by engine id, so another engine mounts a new one. The typed key
 * lives in the form, so the new mount does not clear it by itself.
 */
function SearchKeySection({ engine: { id: engineId, label, keyPlaceholder } }: { engine: SearchEngine }) {
  const { t } = useI18n();
  const id = useId();
  const api = useWindowService('api');
  const { form, notify, notifySaved } = useSettingsPage();
  const { fields, webApiKeySet, saving } = useSettingsForm(form);
  const remove = async () => {
    // A rejected call becomes undefined and so ends in the same message as an answer that is not
    // ok.
    const answer = await api.deleteWebApiKey(engineId).catch(() => undefined);
    if (!answer?.ok) return notify({ severity: 'error', message: t('webTab.deleteFailed') });
    // Set by hand once the deletion is confirmed: the badge and the placeholder change with it,
    // and the delete button goes away.
    form.setWebApiKeySet(false);
    notifySaved();
  };
  return (
    <SettingsSection
      anchor="web-api-key"
      title={t('webTab.apiKeyTitle', { label })}
      badge={<Badge active={webApiKeySet}>{t(webApiKeySet ? 'webTab.keySet' : 'webTab.keyNotSet')}</Badge>}
    >
      <form
        className="flex flex-col gap-1.5"
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load the page anew.
          // Enter in the field gets here as well, but not while the save button is disabled.
          event.preventDefault();
          void form.saveSettingsTab('web');
        }}
      >
        <Label htmlFor={id}>{t('webTab.apiKeyLabel', { label })}</Label>
        <div className="flex flex-wrap items-center gap-2">
          <Input
            id={id}
            type="password"
            autoComplete="off"
            spellCheck={false}
            className="min-w-40 flex-1"
            placeholder={webApiKeySet ? t('webTab.replaceKeyPlaceholder') : keyPlaceholder}
            value={fields.webApiKey}
            onChange={(event) => form.edit({ webApiKey: event.target.value })}
          />
          <Button type="submit" size="sm" disabled={saving || fields.webApiKey.trim() === ''}>
            {t('common.save')}
          </Button>
          {webApiKeySet && (
            <Button size="sm" variant="outline" onClick={() => void remove()}>
              {t('webTab.deleteButton')}
            </Button>
          )}
        </div>
      </form>
    </SettingsSection>
  );
}

type Flow = (typeof WEB_VIEW_PREFERRED_FLOWS)[number];

function ExternalAddressSection() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { notifySaved } = useSettingsPage();
  // Holds until the listener reports a valid stored flow or the user chooses one.
  const [flow, setFlow] = useState<Flow>('in-app');
  // A missing `webView` or an unknown flow leaves the current choice as it is.
  useSettingsListener(api, ({ webView }) => {
    if (isWebViewPreferredFlow(webView?.preferredFlow)) setFlow(webView.preferredFlow);
  });
  const choose = (preferredFlow: Flow) => {
    // The global may be absent, in which case the log line is skipped.
    const { qor } = globalThis as unknown as { qor?: Pick<QorNamespace, 'env'> };
    if (qor?.env.isDev) console.log(`[settings] webView.preferredFlow changed: ${flow} -> ${preferredFlow}`);
    // Set before the patch is answered, so the button moves at once. A failed patch does not move
    // it back.
    setFlow(preferredFlow);
    patchSettings(api, { webView: { preferredFlow } }).then(
      () => notifySaved(),
      (error: unknown) => console.warn('[qor] the choice holds until the window closes:', error),
    );
  };
  // The label key comes first, the hint key second. The options look up each flow of
  // `WEB_VIEW_PREFERRED_FLOWS` here, so a new one needs a row.
  const names = {
    'in-app': ['appearanceTab.webViewInApp', 'appearanceTab.webViewInAppHint'],
    'system-browser': ['appearanceTab.webViewSystemBrowser', 'appearanceTab.webViewSystemBrowserHint'],
  } as const;
  return (
    <SettingsSection
      anchor="web-view-flow"
      title={t('appearanceTab.webViewSectionTitle')}
      description={t('appearanceTab.webViewSectionDescription')}
      actions={
        <span className="text-meta text-muted-foreground">
          {t('appearanceTab.webViewCurrentLabel')} {flow}
        </span>
      }
    >
      <RadioButtons
        label={t('appearanceTab.webViewSectionTitle')}
        value={flow}
        onChange={choose}
        options={WEB_VIEW_PREFERRED_FLOWS.map((value) => ({
          value,
          label: t(names[value][0]),
          title: t(names[value][1]),
        }))}
      />
    </SettingsSection>
  );
}
