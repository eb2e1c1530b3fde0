/*
 * Lets the user set how much the model reasons, how its streamed text is smoothed, and which
 * models stand in for it. Each control reads its value from the form shared by the settings page
 * and writes back through form.edit. The footer appears once the form is dirty, and its buttons
 * save the tab or discard the edits.
 */
import { useId } from 'react';
import { reasoningLevelOptions } from '../../../../i18n/reasoning-level-options.ts';
import { getLlmVendorSettings } from '../../../../shared/models/vendor-settings.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSaveFooter } from '../blocks/save-footer.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSettingsForm } from '../form/use-settings-orchestration.ts';
import { useSettingsPage } from '../settings-page.ts';
import { FallbackChainRow } from './fallback-chain-row.tsx';
import type { LlmTabData } from './use-llm-tab-settings.ts';

/** How the chosen model answers, and who answers when it cannot. */
export function AnswerSection({ tab }: { tab: LlmTabData }) {
  const { t } = useI18n();
  const { form } = useSettingsPage();
  const { fields, dirty, saving } = useSettingsForm(form);
  // The array from the form is left untouched: adding, changing and deleting each build a new one
  // and pass it whole to form.edit. A new row starts with an empty provider and model, and the
  // position shown counts from 1 while the array index counts from 0.
  const { fallbackChain } = fields;
  return (
    <SettingsSection anchor="llm-answers" title={t('llmTab.answersTitle')} description={t('llmTab.answersHelp')}>
      <ReasoningRow tab={tab} />
      <SettingRow label={t('llmTab.smoothing')} hint={t('llmTab.smoothingHint')}>
        <RadioButtons
          label={t('llmTab.smoothing')}
          value={fields.streamSmoothing}
          onChange={(streamSmoothing) => form.edit({ streamSmoothing })}
          options={[
            { value: 'none', label: t('llmTab.smoothingNone') },
            { value: 'word', label: t('llmTab.smoothingWord') },
            { value: 'line', label: t('llmTab.smoothingLine') },
          ]}
        />
      </SettingRow>
      <SettingRow label={t('llmTab.fallback')} hint={t('llmTab.fallbackHint')}>
        <Button
          size="sm"
          variant="outline"
          data-testid="llm-add-fallback"
          onClick={() => form.edit({ fallbackChain: [...fallbackChain, { provider: '', model: '' }] })}
        >
          <Icon name="add" />
          {t('llmTab.addFallback')}
        </Button>
      </SettingRow>
      {fallbackChain.map((row, index) => (
        <FallbackChainRow
          key={index}
          {...{ tab, row }}
          position={index + 1}
          onChange={(changed) => form.edit({ fallbackChain: fallbackChain.with(index, changed) })}
          onDelete={() => form.edit({ fallbackChain: fallbackChain.toSpliced(index, 1) })}
        />
      ))}
      {dirty && (
        <SettingsSaveFooter
          {...{ saving, dirty }}
          settingsLoaded
          onSave={() => void form.saveSettingsTab('llm')}
          onCancel={form.discard}
        />
      )}
    </SettingsSection>
  );
}

/**
 * Shows the token budgets that suit the chosen model as named levels. The row disappears when no
 * model is chosen or the model has no levels.
 */
function ReasoningRow({ tab }: { tab: LlmTabData }) {
  const { t } = useI18n();
  const id = useId();
  const { form } = useSettingsPage();
  const { fields } = useSettingsForm(form);
  const { provider, model, baseUrl, enableThinking, thinkingBudgetTokens } = fields;
  // The early returns must stay below the hooks, since React needs the same hooks in the same
  // order on every render.
  if (provider === '' || model === '') return null;
  const { outputTokenLimit } = getLlmVendorSettings(tab.facts.settings.llm.vendors, provider);
  // An empty baseUrl is left out instead of being passed on as an empty address.
  const levels = reasoningLevelOptions(outputTokenLimit, { vendor: provider, model, ...(baseUrl && { baseUrl }) });
  if (levels.length === 0) return null;
  // The stored budget need not match a level, so the last one that does not exceed it is shown.
  // With levels of 1000, 4000 and 16000, a stored 5000 shows 4000, and a stored 500 falls back to
  // the first. This needs levels in ascending order, and the check above guarantees that the first
  // exists.
  const level = levels.findLast(({ budget }) => budget <= thinkingBudgetTokens) ?? levels[0]!;
  return (
    <SettingRow label={t('llmTab.reasoning')} hint={t('llmTab.reasoningHint')} htmlFor={id}>
      <NativeSelect
        id={id}
        value={enableThinking ? level.budget : 0}
        onChange={(event) => {
          const budget = Number(event.target.value);
          // Zero is the value of the "off" option. Choosing it turns thinking off and leaves the
          // stored budget out of the edit, so the former number remains in the form. Choosing 4000
          // sets both fields.
          form.edit({ enableThinking: budget > 0, ...(budget > 0 && { thinkingBudgetTokens: budget }) });
        }}
      >
        <NativeSelectOption value={0}>{t('bottomActionRow.reasoningOff')}</NativeSelectOption>
        {levels.map(({ budget, label }) => (
          <NativeSelectOption key={budget} value={budget}>
            {label}
          </NativeSelectOption>
        ))}
      </NativeSelect>
    </SettingRow>
  );
}
