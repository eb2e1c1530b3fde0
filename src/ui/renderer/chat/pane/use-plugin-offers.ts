/*
 * Pairs the key of each plugin view with its label in the current language, memoized on the views
 * and the locale so that the list keeps its identity between renders.
 */
import { useMemo } from 'react';
import { pluginViewLabel } from '../../../../shared/plugin-view-label.ts';
import { pluginViewKeyFor } from '../../../../shared/view-key.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { usePluginRows } from '../../sidebar/views/plugin-rows.tsx';

export function usePluginOffers() {
  const { locale } = useI18n();
  const { views } = usePluginRows();
  return useMemo(
    () => views.map((view) => ({ viewKey: pluginViewKeyFor(view), label: pluginViewLabel(view, locale) })),
    [views, locale],
  );
}
