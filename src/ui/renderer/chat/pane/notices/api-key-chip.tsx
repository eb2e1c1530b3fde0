/*
 * Shows a chip that says why the chat cannot be answered, with a popover that explains it and
 * leads to the settings. The runtime prop picks the case: a plan still being checked, a plan that
 * is unavailable, or, when it is left out, a missing API key. PaneComposer uses it without
 * runtime, in the place where the project selector would otherwise stand.
 */
import type { SettingsTab } from '../../../../../shared/settings/settings-tabs.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';

interface ApiKeyChipProps {
  onOpenSettings: (tab: SettingsTab) => void;
  /** The plan that answers the chat is not ready. */
  runtime?: 'pending' | 'unavailable' | undefined;
}

/** Why nobody can answer yet, and where that is mended. */
export function ApiKeyChip({ onOpenSettings, runtime }: ApiKeyChipProps) {
  const { t } = useI18n();
  // A plan's status text serves as both the chip and the popover body. Without runtime the chip
  // has a short title and the popover a longer description.
  const text =
    runtime === 'pending'
      ? t('subscriptionProvidersSection.statusChecking')
      : runtime === 'unavailable'
        ? t('formatIpcError.subscriptionChatUnavailable')
        : t('chatView.noApiKeyTitle');
  // The trigger's test id depends on runtime, while the popover and the settings button keep
  // theirs. The marketplace is offered only when runtime is not set, beside the settings tab
  // 'llm'.
  return (
    <Popover>
      <PopoverTrigger
        data-testid={runtime ? 'composer-subscription-runtime-chip' : 'composer-api-key-chip'}
        className="flex h-8 max-w-full items-center gap-2 self-start rounded-control border border-warning/25 bg-warning/8 px-2.5 text-ui"
      >
        <Icon name="key" className="text-warning" />
        <span className="truncate">{text}</span>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" data-testid="composer-api-key-popover" className="flex flex-col gap-3">
        <p className="text-pretty">{runtime ? text : t('chatView.noApiKeyDescription')}</p>
        <span className="flex flex-wrap gap-2">
          <Button size="sm" data-testid="composer-api-key-chip:settings" onClick={() => onOpenSettings('llm')}>
            {t('chatView.openSettingsButton')}
          </Button>
          {!runtime && (
            <Button
              size="sm"
              variant="outline"
              data-testid="composer-api-key-chip:marketplace"
              onClick={() => onOpenSettings('marketplace')}
            >
              {t('chatView.openMarketplaceButton')}
            </Button>
          )}
        </span>
      </PopoverContent>
    </Popover>
  );
}
