/*
 * Lays out the less used model settings: the compaction model, pricing overrides and the model
 * catalog. The last two are self-contained panels, while the compaction row works on the tab data
 * handed down to it. That row gathers candidates from the connections, shows the selection
 * resolved from the settings, and writes a new choice back through a settings patch.
 */
import { useId, useMemo } from 'react';
import type { SystemSubagentModelRef } from '../../../../shared/models/llm-settings.ts';
import { systemSubagentRouteIdentity } from '../../../../shared/models/provider-route.ts';
import { errorMessageOf } from '../../../../shared/error-message.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSettingsPage } from '../settings-page.ts';
import { CompactionModelSelect, resolveCompactionModelSelection } from './compaction-model-select.tsx';
import { ModelCatalogPanel } from './model-catalog-panel.tsx';
import { PricingOverridesEditor } from './pricing-overrides-editor.tsx';
import type { LlmTabData } from './use-llm-tab-settings.ts';

/** What few people ever change. */
export function MoreModelSections({ tab }: { tab: LlmTabData }) {
  const { t } = useI18n();
  return (
    <>
      <SettingsSection
        anchor="llm-compaction"
        title={t('llmTab.compactionTitle')}
        description={t('llmTab.compactionDescription')}
      >
        <CompactionRow tab={tab} />
      </SettingsSection>
      <SettingsSection
        anchor="llm-pricing-overrides"
        title={t('llmTab.pricingOverridesTitle')}
        description={t('llmTab.pricingOverridesDescription')}
      >
        <PricingOverridesEditor />
      </SettingsSection>
      <SettingsSection anchor="llm-model-catalog" title={t('llmTab.modelCatalogTitle')}>
        <ModelCatalogPanel />
      </SettingsSection>
    </>
  );
}

function CompactionRow({ tab }: { tab: LlmTabData }) {
  const { t } = useI18n();
  const id = useId();
  const { notify, notifySaved } = useSettingsPage();
  const { api, facts, connections, modelsByConnection } = tab;
  const { settings } = facts;
  // The current choice is worked out from the settings on each render and not held in local state,
  // so the select shows what the settings say.
  const { model, unavailableLabel } = resolveCompactionModelSelection(settings);
  // Each candidate carries vendor, model name and route identity, so equal names on different
  // routes stay distinct. A connection without a vendor or a resolvable route adds nothing.
  const models = useMemo(
    () =>
      connections.flatMap(({ id: connectionId, apiVendorId: vendor, presetId }): SystemSubagentModelRef[] => {
        const presets = settings.marketplace.installedProviderPresets;
        const route = vendor && systemSubagentRouteIdentity(settings.llm, vendor, presets, presetId);
        // A connection that has no entry in the map counts as having no models.
        const names = modelsByConnection.get(connectionId) ?? [];
        return vendor && route ? names.map((name) => ({ vendor, model: name, route })) : [];
      }),
    [connections, modelsByConnection, settings],
  );
  // Null clears the selection. Nothing is changed locally beforehand, so after a failed patch
  // there is nothing to roll back and only the error is announced.
  const choose = (choice: SystemSubagentModelRef | null) => {
    // The error handler is the second argument of then, so it answers for a failed patch and not
    // for an exception thrown by notifySaved.
    patchSettings(api, { llm: { compactionModelSelection: choice } }).then(
      () => notifySaved(),
      (error: unknown) => notify({ severity: 'error', message: errorMessageOf(error) }),
    );
  };
  return (
    <SettingRow label={t('llmTab.compactionModel')} hint={t('llmTab.compactionHint')} htmlFor={id}>
      <CompactionModelSelect
        id={id}
        models={models}
        value={model}
        unavailable={unavailableLabel}
        unsetLabel={t('llmTab.compactionUnset')}
        onChange={choose}
      />
    </SettingRow>
  );
}
