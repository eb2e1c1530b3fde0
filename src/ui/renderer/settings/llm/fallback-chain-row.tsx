/*
 * Renders one entry of the fallback chain as a provider picker, a model picker and a delete
 * button. It holds no state: the row comes in from the parent, and a change goes back as a whole
 * new row. The provider decides which connection is used, and the connection decides which models
 * are on offer. A retired model is shown as a placeholder instead of a value, so that another one
 * has to be picked.
 */
import { resolveModelRetirement } from '../../../../shared/models/model-retirement.ts';
import { isLLMVendor } from '../../../../shared/models/vendors.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { Icon } from '../../kit/icon.tsx';
import { PickSelect } from '../blocks/pick-select.tsx';
import type { FallbackRow } from '../form/settings-form.ts';
import { type LlmConnection, modelsOf } from './connections.ts';
import { ModelOptionFacts } from './model-option-facts.tsx';
import { modelFactsOf } from './model-picker-options.ts';
import type { LlmTabData } from './use-llm-tab-settings.ts';
import { VendorSelect } from './vendor-select.tsx';

interface FallbackChainRowProps {
  tab: LlmTabData;
  row: FallbackRow;
  /**
   * Shown before the pickers and read out with the delete button, which tells the rows apart.
   */
  position: number;
  /**
   * Gets the complete row. A new provider arrives with an empty model, since the old model
   * belonged to the former provider.
   */
  onChange: (row: FallbackRow) => void;
  onDelete: () => void;
}

/** One of those who answer when the chat's own model cannot. */
export function FallbackChainRow({ tab, row, position, onChange, onDelete }: FallbackChainRowProps) {
  const { t } = useI18n();
  const { connections, facts } = tab;
  // Undefined while no provider is picked or when no connection has that id; the model picker is
  // then disabled and empty.
  const connection = connections.find(({ id }) => id === row.provider);
  const isRetired = connection !== undefined && isRetiredModel(connection, row.model);
  // The empty string keeps the retired model from being added as the selected one; undefined would
  // make modelsOf fall back to the vendor's saved model.
  const models = connection ? modelsOf(connection, facts, isRetired ? '' : row.model) : [];
  return (
    <div className="flex items-center gap-2" data-testid="fallback-row">
      <span className="w-4 shrink-0 text-meta text-muted-foreground tabular-nums">{position}</span>
      <VendorSelect
        className="flex-1"
        value={row.provider || undefined}
        vendors={connections.filter(({ id }) => isLLMVendor(id))}
        placeholder={t('llmTab.vendorLabel')}
        onValueChange={(provider) => isLLMVendor(provider) && onChange({ provider, model: '' })}
      />
      <PickSelect
        className="flex-[1.5]"
        label={t('llmTab.model')}
        disabled={!connection}
        value={isRetired ? undefined : row.model}
        onPick={(model) => onChange({ ...row, model })}
        placeholder={isRetired ? t('llmTab.modelRetired', { model: row.model }) : t('llmTab.model')}
        options={models.map((model) => ({
          value: model,
          label: model,
          content: connection && <ModelOptionFacts modelId={model} {...modelFactsOf(connection, model, facts)} />,
        }))}
        search={{ placeholder: t('llmTab.modelSearchPlaceholder'), noResults: t('llmTab.modelNoResults') }}
      />
      <Button
        variant="ghost"
        className="size-8! px-0!"
        aria-label={`${t('llmTab.delete')}: ${position}`}
        title={t('llmTab.delete')}
        onClick={onDelete}
      >
        <Icon name="delete" className="text-muted-foreground" />
      </Button>
    </div>
  );
}

/**
 * Judges by vendor, model and address, without the cached listing that modelsOf adds. A connection
 * without an API is asked about under an empty vendor name.
 */
const isRetiredModel = ({ apiVendorId, baseUrl }: LlmConnection, model: string): boolean =>
  resolveModelRetirement({ vendor: apiVendorId ?? '', model, ...(baseUrl && { baseUrl }) }) !== undefined;
