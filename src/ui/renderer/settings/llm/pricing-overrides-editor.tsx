/*
 * Lets the user edit a list of model prices and store it as a whole. Stored overrides become rows
 * of text for typing, and are turned back into numbers for checking, comparing and saving. The
 * component holds the last known stored list beside the edited rows, and the difference between
 * them decides whether Save is enabled. A settings listener feeds both, taking care not to
 * overwrite typing when unrelated settings change.
 */
import { useRef, useState } from 'react';
import {
  isPricingOverrideRate,
  type PricingOverride,
  pricingOverridesSignature,
} from '../../../../shared/models/pricing-overrides.ts';
import { LLM_VENDORS } from '../../../../shared/models/vendors.ts';
import { patchSettings } from '../../hooks/patch-settings.ts';
import { useSettingsListener } from '../../hooks/use-settings-listener.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Button } from '../../kit/button.tsx';
import { Input, NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { EnvForcedNote, useEnvForcedSettings } from '../blocks/env-forced-note.tsx';
import { useSettingsPage } from '../settings-page.ts';

/** A correction while it is typed. Prices that have no column stay as they were stored. */
interface EditedRow extends Pick<PricingOverride, 'cacheReadPer1M' | 'cacheWritePer1M'> {
  vendor: string;
  model: string;
  /**
   * Kept as text so that unfinished input such as "" or "3." can stay in the field; it becomes a
   * number only when the row is checked.
   */
  inputPer1M: string;
  outputPer1M: string;
}

/**
 * Used both to find out whether the environment forces this setting and to show the matching note.
 */
const PATH = 'llm.pricingOverrides';
// Two lines for each row where one has no room.
const COLUMNS = 'gap-2 grid-cols-[1fr_1fr_2rem] @min-[28rem]:grid-cols-[9rem_1fr_5rem_5rem_2rem]';
/**
 * A new row has no model and no prices, so it counts as incomplete and blocks Save until it is
 * filled in or deleted.
 */
const EMPTY: EditedRow = { vendor: LLM_VENDORS[0]!, model: '', inputPer1M: '', outputPer1M: '' };

/**
 * The spread also takes along the cache prices, which have no input; without it, an edit to
 * another price would lose them.
 */
const rowOf = (override: PricingOverride): EditedRow => ({
  ...override,
  inputPer1M: String(override.inputPer1M),
  outputPer1M: String(override.outputPer1M),
});

/**
 * Number("") is 0, which would turn an empty field into a price of zero. NaN marks it as missing
 * instead.
 */
const priceOf = (text: string): number => (text.trim() === '' ? Number.NaN : Number(text));

/** Nothing while the row is not whole. */
function overrideOf(row: EditedRow): PricingOverride | undefined {
  const [inputPer1M, outputPer1M] = [priceOf(row.inputPer1M), priceOf(row.outputPer1M)];
  const model = row.model.trim();
  const isWhole = model !== '' && isPricingOverrideRate(inputPer1M) && isPricingOverrideRate(outputPer1M);
  // The trimmed model and parsed prices must follow the spread, so that they replace the typed
  // text while the cache prices pass through.
  return isWhole ? { ...row, model, inputPer1M, outputPer1M } : undefined;
}

/**
 * Compares parsed values and not typed text, so "3.50" matches a stored 3.5.
 */
function isSameList(rows: readonly EditedRow[], list: readonly PricingOverride[]): boolean {
  const overrides = rows.map(overrideOf).filter((override) => override !== undefined);
  // Incomplete rows were filtered out above. Without the length check, a stored list plus one
  // unfinished row would pass as unchanged.
  return overrides.length === rows.length && pricingOverridesSignature(overrides) === pricingOverridesSignature(list);
}

/** The user's own prices, in place of those that are known of a model. */
export function PricingOverridesEditor() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { notify, notifySaved } = useSettingsPage();
  const forced = useEnvForcedSettings();
  // Undefined until the first settings arrive, which keeps the controls disabled; an empty array
  // means that nothing is stored.
  const [saved, setSaved] = useState<readonly PricingOverride[]>();
  const [rows, setRows] = useState<readonly EditedRow[]>([]);
  // Holds the last price list received, as JSON. A ref is enough because it is never rendered.
  const lastSeen = useRef<string>(undefined);

  useSettingsListener(api, ({ llm }) => {
    const seen = JSON.stringify(llm.pricingOverrides);
    // Other settings changes bring the same price list again. Returning here keeps rows that are
    // typed but not saved.
    if (seen === lastSeen.current) return;
    lastSeen.current = seen;
    setSaved(llm.pricingOverrides);
    // Rows that already mean the same are left as typed. A price list that really differs replaces
    // them, including any unsaved edits.
    if (!isSameList(rows, llm.pricingOverrides)) setRows(llm.pricingOverrides.map(rowOf));
  });

  const priceLabels = {
    inputPer1M: t('llmTab.pricingOverridesColInput'),
    outputPer1M: t('llmTab.pricingOverridesColOutput'),
  };
  // Stays aligned with the rows, with undefined in place of each incomplete one.
  const list = rows.map(overrideOf);
  const isWhole = list.every((override) => override !== undefined);
  const disabled = !saved || forced.includes(PATH);
  // Copies the list and replaces one row, so the array held in state is not mutated.
  const change = (index: number, fields: Partial<EditedRow>) =>
    setRows(rows.with(index, { ...rows[index]!, ...fields }));

  // Shows the result before the patch has finished: the stored list is set first, which disables
  // Save again, and the rows are rewritten from parsed values, so "3.50" becomes "3.5".
  const save = async () => {
    // Mainly narrows the type. Save is disabled while a row is incomplete, so no row is lost here.
    const overrides = list.filter((override) => override !== undefined);
    const before = saved;
    setSaved(overrides);
    setRows(overrides.map(rowOf));
    try {
      await patchSettings(api, { llm: { pricingOverrides: overrides } });
      notifySaved();
    } catch (error) {
      // Restores only the stored list. The rows keep the user's edits, which then differ from it
      // again, so Save can be pressed once more.
      setSaved(before);
      notify({ severity: 'error', message: (error as Error).message });
    }
  };

  // Rows are keyed by position, which works because their fields take their values from state.
  // Save stays visible after the last row is deleted as long as something is stored, since
  // otherwise the empty list could not be saved; it is hidden when both lists are empty.
  return (
    <div className="flex flex-col gap-3">
      {rows.length === 0 ? (
        <p className="text-muted-foreground">{t('llmTab.pricingOverridesEmpty')}</p>
      ) : (
        <div className="@container flex flex-col gap-2">
          <div aria-hidden="true" className={cn(COLUMNS, 'hidden text-meta text-muted-foreground @min-[28rem]:grid')}>
            <span>{t('llmTab.pricingOverridesColVendor')}</span>
            <span>{t('llmTab.pricingOverridesColModel')}</span>
            <span>{t('llmTab.pricingOverridesColInput')}</span>
            <span>{t('llmTab.pricingOverridesColOutput')}</span>
          </div>
          {rows.map((row, index) => (
            <div key={index} className={cn(COLUMNS, 'grid')}>
              <NativeSelect
                aria-label={t('llmTab.pricingOverridesColVendor')}
                disabled={disabled}
                value={row.vendor}
                onChange={(event) => change(index, { vendor: event.target.value })}
              >
                {LLM_VENDORS.map((vendor) => (
                  <NativeSelectOption key={vendor}>{vendor}</NativeSelectOption>
                ))}
              </NativeSelect>
              <Input
                className="col-span-2 @min-[28rem]:col-span-1"
                aria-label={t('llmTab.pricingOverridesColModel')}
                placeholder={t('llmTab.pricingOverridesModelPlaceholder')}
                disabled={disabled}
                value={row.model}
                onChange={(event) => change(index, { model: event.target.value })}
              />
              {(['inputPer1M', 'outputPer1M'] as const).map((name) => (
                <Input
                  key={name}
                  inputMode="decimal"
                  aria-label={priceLabels[name]}
                  placeholder={priceLabels[name]}
                  disabled={disabled}
                  value={row[name]}
                  onChange={(event) => change(index, { [name]: event.target.value })}
                />
              ))}
              <Button
                variant="ghost"
                className="size-8! px-0!"
                aria-label={t('common.delete')}
                title={t('common.delete')}
                disabled={disabled}
                onClick={() => setRows(rows.toSpliced(index, 1))}
              >
                <Icon name="delete" className="text-muted-foreground" />
              </Button>
            </div>
          ))}
        </div>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <Button size="sm" variant="outline" disabled={disabled} onClick={() => setRows([...rows, EMPTY])}>
          <Icon name="add" />
          {t('llmTab.pricingOverridesAdd')}
        </Button>
        {saved && (rows.length > 0 || saved.length > 0) && (
          <Button
            size="sm"
            data-testid="pricing-overrides-save"
            disabled={disabled || !isWhole || isSameList(rows, saved)}
            onClick={() => void save()}
          >
            {t('common.save')}
          </Button>
        )}
        {!isWhole && <p className="text-meta text-muted-foreground">{t('llmTab.pricingOverridesIncomplete')}</p>}
      </div>
      <p className="text-meta text-muted-foreground text-pretty">{t('llmTab.pricingOverridesHelp')}</p>
      <EnvForcedNote settingsPath={PATH} forcedPaths={forced} messageKey="llmTab.pricingOverridesEnvForced" />
    </div>
  );
}
