/*
 * Offers the models that can do the compaction, plus an entry for none, and shows below the picker
 * the address or project the text goes to. Models are compared by their key, since the select
 * works with strings while callers get the model reference or null. A stored choice that is
 * missing from the list still gets an entry of its own, marked as gone, so the picker can show
 * what is set.
 */
import type { AppSettings } from '../../../../shared/app-settings.ts';
import { type CompactionModel, compactionModelSelection } from '../../../../shared/models/compaction-model.ts';
import type { SystemSubagentModelRef } from '../../../../shared/models/llm-settings.ts';
import { systemSubagentModelKey } from '../../../../shared/models/provider-route.ts';
import { officialBaseUrl } from '../../../../shared/models/vendor-presets.ts';
import { llmVendorLabel } from '../../../../shared/models/vendors.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { PickSelect } from '../blocks/pick-select.tsx';
import { ModelOptionFacts } from './model-option-facts.tsx';

/** The choice of the settings. One that no longer leads anywhere is kept by its name. */
export const resolveCompactionModelSelection = ({ llm, marketplace }: AppSettings): CompactionModel =>
  compactionModelSelection(llm, marketplace.installedProviderPresets);

interface CompactionModelSelectProps {
  id?: string;
  label?: string;
  models: readonly SystemSubagentModelRef[];
  /**
   * Null means that no model is set, and the picker then shows unsetLabel.
   */
  value: SystemSubagentModelRef | null;
  unsetLabel: string;
  /** What is stored, when it names no model that exists. */
  unavailable?: string | undefined;
  disabled?: boolean;
  onChange: (model: SystemSubagentModelRef | null) => void;
}

/**
 * These two share the option values with the model keys, so neither may equal a key.
 */
const UNSET = 'unset';
const UNAVAILABLE = 'unavailable';

/**
 * Models reached through a marketplace preset carry its id after the vendor, which tells apart
 * entries of the same vendor.
 */
const vendorText = ({ vendor, route }: SystemSubagentModelRef): string =>
  [llmVendorLabel(vendor), route?.marketplaceProviderPresetId].filter(Boolean).join(' · ');

/** Where the text of the conversation would go. */
function destinationOf({ vendor, route }: SystemSubagentModelRef): string {
  // A Vertex project takes precedence over any base URL, and it is shown as project and location
  // instead of an address.
  if (route?.vertexProject) return `${route.vertexProject} / ${route.vertexLocation ?? ''}`;
  // An empty baseUrl falls through to the vendor's official address as well. If there is none, the
  // empty result hides the line below the picker.
  return route?.baseUrl || officialBaseUrl(vendor) || '';
}

export function CompactionModelSelect(props: CompactionModelSelectProps) {
  const { id, label, models, value, unsetLabel, unavailable, disabled, onChange } = props;
  const { t } = useI18n();
  const gone = t('llmTab.compactionUnavailable');
  // Null when nothing is set, which the picker turns into the unset entry. A given unavailable
  // text wins over both.
  const current = value && systemSubagentModelKey(value);
  // False for a null value too, so the extra entry for a missing model also checks that there is a
  // value.
  const isListed = models.some((model) => systemSubagentModelKey(model) === current);
  // One builder serves both listed and missing models. For a missing one the facts end with the
  // "unavailable" text and turn to the destructive tone.
  const optionOf = (model: SystemSubagentModelRef, isGone: boolean) => ({
    value: systemSubagentModelKey(model),
    label: `${vendorText(model)} · ${model.model}`,
    content: (
      <ModelOptionFacts
        modelId={model.model}
        providerLabel={vendorText(model)}
        facts={[destinationOf(model), isGone && gone].filter(Boolean).join(' · ')}
        {...(isGone && { tone: 'destructive' as const })}
      />
    ),
  });
  const destination = value && destinationOf(value);
  return (
    <div className="flex w-72 max-w-full flex-col gap-1">
      <PickSelect
        {...(id && { id })}
        label={label ?? t('llmTab.compactionModel')}
        testId="compaction-model"
        disabled={disabled}
        placeholder={unsetLabel}
        value={unavailable ? UNAVAILABLE : (current ?? UNSET)}
        options={[
          { value: UNSET, label: unsetLabel },
          ...(unavailable
            ? [
                {
                  value: UNAVAILABLE,
                  label: unavailable,
                  content: <ModelOptionFacts modelId={unavailable} facts={gone} tone="destructive" />,
                },
              ]
            : []),
          ...(value && !isListed ? [optionOf(value, true)] : []),
          ...models.map((model) => optionOf(model, false)),
        ]}
        onPick={(picked) => {
          // Picking the unavailable entry, or a stored model that is no longer listed, finds
          // nothing here and is not the unset value, so the stored choice stays as it is. Null is
          // reported for the unset entry alone.
          const model = models.find((candidate) => systemSubagentModelKey(candidate) === picked);
          if (model) onChange(model);
          else if (picked === UNSET) onChange(null);
        }}
        search={{ placeholder: t('llmTab.modelSearchPlaceholder'), noResults: t('llmTab.modelNoResults') }}
      />
      {destination && (
        <p className="truncate font-mono text-meta text-muted-foreground" title={destination}>
          {destination}
        </p>
      )}
    </div>
  );
}
