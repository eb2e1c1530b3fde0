/*
 * Shows which model catalog is in use and offers a switch for refreshing it. The catalog is read
 * once per api object, while the switch follows the settings through a listener and its own saves.
 * The environment or the catalog's policy can fix the switch, which then shows as off and cannot
 * be turned. Failures of loading and of saving are kept apart and told separately.
 */
import { useEffect, useId, useState } from 'react';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Switch } from '../../kit/form.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { EnvForcedNote, useEnvForcedSettings } from '../blocks/env-forced-note.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';

/**
 * Used both to find out whether the environment forces the setting and to show the note about it.
 */
const PATH = 'llm.modelCatalogRefresh';

interface CatalogFacts {
  fetchedAt: string;
  sha256: string;
  /**
   * From the policy "off"; the switch stays visible but is fixed.
   */
  policyOff: boolean;
  /**
   * False for the policy "no-source", and the switch is then not shown.
   */
  hasSource: boolean;
}

/** Which facts about models are in force, and whether newer ones may be fetched. */
export function ModelCatalogPanel() {
  const { t } = useI18n();
  const id = useId();
  const api = useWindowService('api');
  const forced = useEnvForcedSettings();
  // Undefined until the settings are known; meanwhile the switch is drawn as on unless it is
  // fixed, but is disabled.
  const [refreshes, setRefreshes] = useState<boolean>();
  const [saving, setSaving] = useState(false);
  const [saveFailed, setSaveFailed] = useState(false);
  // Undefined while loading, "failed" after a refusal or a rejected call, otherwise the facts.
  const [catalog, setCatalog] = useState<CatalogFacts | 'failed'>();
  // Whatever is not "off" counts as on.
  useSettingsListener(api, ({ llm }) => setRefreshes(llm.modelCatalogRefresh !== 'off'));
  useEffect(() => {
    // Cleared on unmount or when the api changes, so that a late answer does not overwrite newer
    // state.
    let wanted = true;
    api.getModelCatalog().then(
      (answer) => {
        if (!wanted) return;
        // An answer that is not ok ends in the same state as a rejected call, which the second
        // handler takes.
        if (!answer.ok) return setCatalog('failed');
        const { provenance, sha256 } = answer.catalog;
        setCatalog({
          fetchedAt: provenance.fetchedAt,
          sha256,
          policyOff: answer.refreshPolicy === 'off',
          hasSource: answer.refreshPolicy !== 'no-source',
        });
      },
      () => wanted && setCatalog('failed'),
    );
    return () => void (wanted = false);
  }, [api]);

  // Folds "failed" into undefined, so the checks below need to ask only whether there are facts.
  const facts = catalog === 'failed' ? undefined : catalog;
  const isFixed = forced.includes(PATH) || facts?.policyOff === true;
  // Saves first and moves the switch afterwards; it is disabled in between, which prevents a
  // second save from overlapping.
  const turn = async (on: boolean) => {
    setSaving(true);
    setSaveFailed(false);
    try {
      const { llm } = await patchSettings(api, { llm: { modelCatalogRefresh: on ? 'auto' : 'off' } });
      // Takes the value from the saved settings and not from the click, so the switch shows what
      // is in force.
      setRefreshes(llm.modelCatalogRefresh !== 'off');
    } catch {
      // The former value stays, so the switch still shows the state before the click.
      setSaveFailed(true);
    } finally {
      setSaving(false);
    }
  };
  // After a failed load the switch is shown but disabled, since there are no facts. The line at
  // the bottom shortens its values: the first 10 characters of the time, as in "2026-03-01", and
  // the first 12 of the hash.
  return (
    <div className="flex flex-col gap-1">
      {(catalog === 'failed' || facts?.hasSource) && (
        <SettingRow label={t('llmTab.modelCatalogRefresh')} htmlFor={id} hint={t('llmTab.modelCatalogHelp')}>
          <Switch
            id={id}
            checked={(refreshes ?? true) && !isFixed}
            disabled={refreshes === undefined || !facts || saving || isFixed}
            onCheckedChange={(on) => void turn(on)}
          />
        </SettingRow>
      )}
      <div className="flex flex-col gap-1 text-meta text-muted-foreground">
        {catalog === 'failed' && <p role="alert">{t('llmTab.modelCatalogUnavailable')}</p>}
        {saveFailed && (
          <p role="alert" className="text-destructive">
            {t('settingsContent.saveErrorMessage', { tab: t('llmTab.pageTitle') })}
          </p>
        )}
        <EnvForcedNote settingsPath={PATH} forcedPaths={forced} messageKey="llmTab.modelCatalogEnvForced" />
        {facts?.policyOff && <p>{t('llmTab.modelCatalogPolicyOff')}</p>}
        {facts && (
          <p data-selectable>
            {t('llmTab.modelCatalogInForce', { date: facts.fetchedAt.slice(0, 10), sha: facts.sha256.slice(0, 12) })}
          </p>
        )}
      </div>
    </div>
  );
}
