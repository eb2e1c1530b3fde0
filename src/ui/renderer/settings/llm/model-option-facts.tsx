/*
 * Renders one line about a model: its id, badges for its abilities, and a short text with context
 * size and price. ModelOptionFacts takes the entry and ability flags as props and looks nothing up
 * itself. It passes the entry through the two formatters unless the caller already supplies a
 * facts text. A field that is absent simply leaves its badge or text out.
 */
import type { Translate } from '../../../../i18n/runtime.ts';
import type { ModelListEntry } from '../../../../shared/models/model-list.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Badge } from '../blocks/badge.tsx';
import type { ModelPickerOption } from './model-picker-options.ts';

type ShownModel = Pick<ModelPickerOption, 'modelId'> &
  Partial<Pick<ModelPickerOption, 'entry' | 'toolCall' | 'reasoning' | 'reasoningUnstatedVendor' | 'vision' | 'facts'>>;

interface ModelOptionFactsProps extends ShownModel {
  /** Shown before the model, where options of several providers stand together. */
  providerLabel?: string;
  tone?: 'destructive';
}

/** 128000 reads 128k, 1048576 reads 1M. */
export function formatTokenCount(count: number): string {
  // The unit is chosen before rounding to one decimal: 1048576 gives 10.48, rounds to 10 and reads
  // 1M, while 999999 stays below the limit and reads 1000k.
  if (count >= 1_000_000) return `${Math.round(count / 100_000) / 10}M`;
  return count >= 1000 ? `${Math.round(count / 100) / 10}k` : String(count);
}

function pricingText({ pricing }: ModelListEntry, t: Translate): string | undefined {
  // Listed prices are strings per single token, so "0.0000025" becomes 2.5 per million. A missing
  // price becomes NaN rather than 0, which the finite check below catches.
  const perMillion = (price: string | undefined) => Number(price ?? Number.NaN) * 1_000_000;
  const [input, output] = [perMillion(pricing?.prompt), perMillion(pricing?.completion)];
  // Both prices must be readable, and a pair of zeros yields no text. A single zero is still
  // shown, because the sum stays positive.
  if (!Number.isFinite(input) || !Number.isFinite(output) || input + output <= 0) return undefined;
  // Three significant digits hide floating point noise from the multiplication, and the outer
  // Number drops padding zeros: 2.5 becomes "2.50" and then $2.5.
  const dollars = (value: number) => `$${Number(value.toPrecision(3))}`;
  return t('llmTab.modelPricing', { input: dollars(input), output: dollars(output) });
}

/** One model in a list: its id, what it can do, and what it takes. */
export function ModelOptionFacts(props: ModelOptionFactsProps) {
  const { modelId, entry, providerLabel, toolCall, reasoning, reasoningUnstatedVendor, vision, tone } = props;
  const { t } = useI18n();
  const isFree = entry?.tags?.free === true || modelId.endsWith(':free');
  // A text from the caller wins, even an empty one, because only null or undefined falls through.
  // Otherwise an absent or zero context length and a missing price are filtered out, so no stray
  // separator remains.
  const facts =
    props.facts ??
    [
      entry?.contextLength && t('llmTab.modelContextTokens', { count: formatTokenCount(entry.contextLength) }),
      entry && pricingText(entry, t),
    ]
      .filter(Boolean)
      .join(' · ');
  return (
    <span
      className="flex flex-wrap items-center gap-x-2 gap-y-0.5"
      title={isFree ? t('llmTab.openRouterFreeDisclaimer') : undefined}
    >
      <span className="min-w-0 wrap-anywhere">
        {providerLabel && <span className="text-muted-foreground">{providerLabel} · </span>}
        {modelId}
      </span>
      {reasoningUnstatedVendor && (
        <Badge title={t('llmTab.modelReasoningUnstatedHelp', { vendor: reasoningUnstatedVendor })}>
          {t('llmTab.modelReasoningUnstatedBadge')}
        </Badge>
      )}
      {isFree && <Badge>{t('llmTab.openRouterFreeBadge')}</Badge>}
      {entry?.tags?.router && <Badge>{t('llmTab.modelRouterBadge')}</Badge>}
      {entry?.tags?.local && <Badge>{t('llmTab.modelLocalBadge')}</Badge>}
      {vision && <Badge>{t('llmTab.modelVisionBadge')}</Badge>}
      {reasoning?.supported && <Badge>{t('llmTab.modelReasoningBadge')}</Badge>}
      {toolCall?.supported === false && (
        <Badge title={t('llmTab.modelNoToolsHelp')}>{t('llmTab.modelNoToolsBadge')}</Badge>
      )}
      {facts && (
        <span className={cn('text-meta', tone === 'destructive' ? 'text-destructive' : 'text-muted-foreground')}>
          {facts}
        </span>
      )}
    </span>
  );
}
