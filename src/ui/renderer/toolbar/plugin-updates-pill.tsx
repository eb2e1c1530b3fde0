/*
 * Sums up the plugin updates that need the user in one pill, which opens a review of them and may
 * let the user put them off.
 */
import { updateViewNeedsUser } from '../../../marketplace/update-state.ts';
import { useI18n } from '../i18n-provider.tsx';
import type { PluginUpdate } from './plugin-updates.ts';
import { StatusPill } from './status-pill.tsx';

export interface PluginUpdatesPillProps {
  updates: readonly PluginUpdate[];
  onReview: (updates: readonly PluginUpdate[]) => void;
  onSkip: () => void;
}

export function PluginUpdatesPill({ updates, onReview, onSkip }: PluginUpdatesPillProps) {
  const { t } = useI18n();
  // The given list may hold updates that run by themselves; from here on just the waiting ones are
  // counted, named and handed to onReview.
  const waiting = updates.filter(updateViewNeedsUser);
  const count = waiting.length;
  if (count === 0) return null;
  // One update of Mail to 2.0 gives "Mail → 2.0"; further ones follow after a comma.
  const list = waiting.map(({ displayName, to }) => `${displayName} → ${to}`).join(', ');
  const summary = count === 1 ? t('pluginUpdatesPill.summaryOne') : t('pluginUpdatesPill.summaryMany', { count });
  // One update that is not required is enough to offer the skip, even beside required ones.
  const canSkip = waiting.some(({ required }) => !required);
  return (
    <StatusPill
      tone="info"
      icon="plugin"
      label={count === 1 ? t('pluginUpdatesPill.pillLabelOne') : t('pluginUpdatesPill.pillLabelMany', { count })}
      title={`${summary} ${list}`}
      ariaLabel={t('pluginUpdatesPill.pillAriaLabel')}
      testId="marketplace-update-action"
      onClick={() => onReview(waiting)}
      secondaryAction={
        canSkip
          ? {
              icon: 'close',
              title: t('pluginUpdatesPill.skipTitle'),
              ariaLabel: t('pluginUpdatesPill.skipAriaLabel'),
              testId: 'marketplace-update-skip',
              onClick: onSkip,
            }
          : undefined
      }
    />
  );
}
