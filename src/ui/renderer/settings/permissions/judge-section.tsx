/*
 * Loads the settings of the permission judge and lets the user change them in a draft that goes to
 * the host on submit only. The section fetches the view and passes it to the form, which shows the
 * view's settings until the first edit and the draft from then on. Controls hand partial changes
 * to edit; save sends just the fields that judgePatch picks. An accepted answer goes up through
 * onSaved as the new view and the draft is dropped, so the form again shows what the host holds.
 */
import { useId, useState } from 'react';
import type { JudgeView } from '../../../../contract/types/judge.ts';
import { CodedError } from '../../../../shared/coded-error.ts';
import { type JudgeSettings, MAX_PERMISSION_JUDGE_STAGES } from '../../../../shared/permission-judge-settings.ts';
import { formatIpcError } from '../../format-ipc-error.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Checkbox, Input, Label } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSaveFooter } from '../blocks/save-footer.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { CompactionModelSelect } from '../llm/compaction-model-select.tsx';
import { permissionHost } from './host.ts';
import { judgePatch, newJudgeStage } from './judge-draft.ts';
import { JudgeStageCard } from './judge-stage-card.tsx';
import { useHostAnswer } from './use-host-answer.ts';

/** Who decides in the user's place while the mode is "auto". */
export function JudgeSection() {
  const { t } = useI18n();
  const judge = useHostAnswer(async ({ permission }) => {
    const answer = await permission.judgeGet();
    // A refusal is thrown, so the section has one place, judge.problem, for all that goes wrong
    // while loading.
    if (!answer.ok) throw new CodedError(answer.error, formatIpcError(answer.error, answer.message));
    return answer as JudgeView;
  });
  return (
    <SettingsSection
      anchor="permissions-judge"
      title={t('permissionsTab.judgeTitle')}
      description={t('permissionsTab.judgeDescription')}
    >
      {judge.problem && <ErrorLine>{t('permissionsTab.loadFailed', { message: judge.problem })}</ErrorLine>}
      {judge.value && <JudgeSettingsForm view={judge.value} onSaved={judge.adopt} />}
    </SettingsSection>
  );
}

/**
 * From the host's error code to the end of a translation key: 'user-keyboard-required' leads to
 * permissionsTab.judgeError.keyboard. A code that is not listed here falls back to 'save' in the
 * form.
 */
const ERRORS: Readonly<Record<string, string>> = {
  'invalid-judge-settings': 'invalid',
  'user-keyboard-required': 'keyboard',
  'judge-rewire-failed': 'rewire',
  'judge-rollback-failed': 'rollback',
};

interface JudgeSettingsFormProps {
  view: JudgeView;
  /**
   * Gets the view from the host's answer, or the present one if there was nothing to send.
   */
  onSaved: (view: JudgeView) => void;
}

function JudgeSettingsForm({ view, onSaved }: JudgeSettingsFormProps) {
  const { t } = useI18n();
  // Prefix for the ids of the controls, so that labels find their own even if the form is on the
  // page twice.
  const ids = useId();
  // Undefined means untouched, and the save footer takes it that way. Undoing an edit by hand does
  // not bring that back: the form stays dirty until it is saved.
  const [draft, setDraft] = useState<JudgeSettings>();
  const [saving, setSaving] = useState(false);
  // Undefined while there is nothing to report, 'saved' after success, otherwise the end of an
  // error key.
  const [outcome, setOutcome] = useState<string>();
  const shown = draft ?? view.settings;
  // Without a draft these belong to the view, so the handlers below build new arrays and objects
  // and never change them in place.
  const { chain, categories } = shown;
  // The merge is shallow. Whoever changes one stage or one category has to pass the whole chain or
  // the whole categories object, or the rest is lost.
  const edit = (change: Partial<JudgeSettings>) => {
    setDraft({ ...shown, ...change });
    // The last result speaks of a state that the user is now leaving.
    setOutcome(undefined);
  };
  const save = async () => {
    setSaving(true);
    setOutcome(undefined);
    try {
      // Works on shown, not on draft, because a save without any edit is possible: if the stored
      // chain was rejected, the patch contains chain and breaker even when untouched. Otherwise it
      // holds differences only, so raising the timeout from 10 to 15 seconds sends timeoutMs 15000
      // and nothing else. It stands inside the try, so that an exception here is reported too.
      const patch = judgePatch(shown, view);
      // An empty patch, say after switching the mode and back, makes no call. The present view
      // then poses as a successful answer, so the draft is cleared and "saved" appears in the
      // usual way.
      const answer =
        Object.keys(patch).length > 0
          ? await permissionHost().permission.judgeSet(patch)
          : { ok: true as const, ...view };
      if (answer.ok) {
        onSaved(answer);
        // Only success drops the draft. After a refusal or an exception the input is still there
        // to be corrected and sent again.
        setDraft(undefined);
        setOutcome('saved');
      } else setOutcome(ERRORS[answer.error] ?? 'save');
    } catch (error) {
      // The user sees the general message only; the cause is kept in the console.
      console.warn('[qor] the judge settings were not saved:', error);
      setOutcome('save');
    } finally {
      // Runs on every way out, or the footer would go on showing a save in progress.
      setSaving(false);
    }
  };
  // Joins what is known: provider and model with a dot between them, or just one of the two
  // without a stray separator.
  const chatModel = [view.chatModel.provider, view.chatModel.model].filter(Boolean).join(' · ');

  return (
    <form
      noValidate
      className="flex flex-col gap-4"
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      {view.storedChainRejected && <ErrorLine>{t('permissionsTab.judgeChainRejected')}</ErrorLine>}
      {view.reviewerModelUnavailable && <ErrorLine>{t('permissionsTab.judgeModelUnavailable')}</ErrorLine>}
      <SettingRow
        htmlFor={`${ids}-model`}
        label={t('permissionsTab.judgeModel')}
        hint={t('permissionsTab.judgeModelHint')}
      >
        <CompactionModelSelect
          id={`${ids}-model`}
          label={t('permissionsTab.judgeModel')}
          models={view.modelOptions}
          value={shown.model}
          unsetLabel={t('permissionsTab.judgeChatModel', { model: chatModel })}
          onChange={(model) => edit({ model })}
        />
      </SettingRow>
      <SettingRow label={t('permissionsTab.judgeMode')} hint={t(`permissionsTab.judgeModeHint.${shown.mode}`)}>
        <RadioButtons
          label={t('permissionsTab.judgeMode')}
          value={shown.mode}
          onChange={(mode) => edit({ mode })}
          options={(['active', 'shadow'] as const).map((mode) => ({
            value: mode,
            label: t(`permissionsTab.judgeMode.${mode}`),
          }))}
        />
      </SettingRow>
      <fieldset className="flex flex-wrap items-center gap-x-6 gap-y-2">
        <legend className="sr-only">{t('permissionsTab.judgeCategories')}</legend>
        <span aria-hidden="true" className="min-w-48 flex-1 font-medium">
          {t('permissionsTab.judgeCategories')}
        </span>
        <span className="flex flex-wrap gap-x-4 gap-y-2">
          {Object.keys(categories).map((category) => (
            <Label key={category} htmlFor={`${ids}-${category}`} className="font-normal">
              <Checkbox
                id={`${ids}-${category}`}
                checked={categories[category] === true}
                onCheckedChange={(isOn) => edit({ categories: { ...categories, [category]: isOn === true } })}
              />
              {t(`permissionsTab.judgeCategory.${category}`)}
            </Label>
          ))}
        </span>
      </fieldset>
      <div className="flex flex-col gap-2">
        <h4 className="font-medium">{t('permissionsTab.judgeChain')}</h4>
        <p className="text-meta text-muted-foreground text-pretty">
          {t(chain.length > 0 ? 'permissionsTab.judgeChainHint' : 'permissionsTab.judgeChainEmpty')}
        </p>
        <ol className="flex flex-col gap-2">
          {chain.map((stage, index) => (
            <JudgeStageCard
              key={index}
              position={index + 1}
              stage={stage}
              models={view.modelOptions}
              onChange={(next) => edit({ chain: chain.with(index, next) })}
              onRemove={() => edit({ chain: chain.toSpliced(index, 1) })}
            />
          ))}
        </ol>
        <Button
          size="sm"
          variant="outline"
          className="w-fit"
          disabled={chain.length >= MAX_PERMISSION_JUDGE_STAGES}
          title={
            chain.length >= MAX_PERMISSION_JUDGE_STAGES
              ? t('permissionsTab.judgeFull', { count: MAX_PERMISSION_JUDGE_STAGES })
              : undefined
          }
          onClick={() => edit({ chain: [...chain, newJudgeStage('model', chain)] })}
        >
          <Icon name="add" />
          {t('permissionsTab.judgeAdd')}
        </Button>
      </div>
      <SecondsRow
        label={t('permissionsTab.judgeTimeout')}
        max={60}
        milliseconds={shown.timeoutMs}
        onChange={(timeoutMs) => edit({ timeoutMs })}
      />
      <SecondsRow
        label={t('permissionsTab.judgeDeadline')}
        max={120}
        milliseconds={shown.chainDeadlineMs}
        onChange={(chainDeadlineMs) => edit({ chainDeadlineMs })}
      />
      {outcome === 'saved' && <p role="status">{t('permissionsTab.judgeSaved')}</p>}
      {outcome !== undefined && outcome !== 'saved' && (
        <ErrorLine>{t(`permissionsTab.judgeError.${outcome}`)}</ErrorLine>
      )}
      <SettingsSaveFooter saving={saving} settingsLoaded dirty={draft !== undefined || view.storedChainRejected} />
    </form>
  );
}

/**
 * A duration that is edited in seconds but stored in milliseconds.
 */
interface SecondsRowProps {
  label: string;
  /**
   * In seconds, unlike the value itself.
   */
  max: number;
  /**
   * May be NaN, which stands for an emptied field.
   */
  milliseconds: number;
  onChange: (milliseconds: number) => void;
}

/**
 * Converts both ways: 1500 is shown as 1.5, and typing 2.25 reports 2250, rounded to whole
 * milliseconds. An emptied number input yields NaN, which survives the rounding and is shown as an
 * empty field; printed as a number it would get in the way of typing. Min and max guide the
 * input's arrows but do not clamp what is typed, and the form is noValidate, so the browser does
 * not stop the submit either.
 */
function SecondsRow({ label, max, milliseconds, onChange }: SecondsRowProps) {
  const id = useId();
  return (
    <SettingRow label={label} htmlFor={id}>
      <Input
        id={id}
        type="number"
        min={1}
        max={max}
        step="any"
        className="w-24!"
        value={Number.isNaN(milliseconds) ? '' : milliseconds / 1000}
        onChange={({ target }) => onChange(Math.round(target.valueAsNumber * 1000))}
      />
    </SettingRow>
  );
}
