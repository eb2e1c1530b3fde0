/*
 * Lists visited web addresses, narrowed by a search box and sorted by the order of their calls.
 * Choosing a row hands its target to the parent, while opening it outside the app goes through a
 * check of the address first. The query is local state, so it is lost when the panel is unmounted.
 */
import { useState } from 'react';
import { validateExternalUrl } from '../../../../shared/external-url.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import type { QorApi } from '../../qor-api.ts';
import { PreviewSearchBox } from './preview-search-box.tsx';
import type { UrlTarget } from './preview-target.ts';
import { PreviewTargetList } from './preview-target-list.tsx';
import { matchesQuery } from './preview-targets-panel.tsx';

export interface VisitedPagesPanelProps {
  api: Pick<QorApi, 'openExternalUrl'>;
  targets: readonly UrlTarget[];
  onOpen: (target: UrlTarget) => void;
}

/** The pages that the agent went to, the newest first. */
export function VisitedPagesPanel({ api, targets, onOpen }: VisitedPagesPanelProps) {
  const { t } = useI18n();
  const [query, setQuery] = useState('');
  // Both steps make new arrays, so the caller's list stays untouched. The sort is stable: pages of
  // one call share a createdOrder and keep the order they came in.
  const found = targets
    .filter((target) => matchesQuery(target, query, target.url))
    .toSorted((a, b) => b.createdOrder - a.createdOrder);
  const openInBrowser = (url: string) => {
    // A refused address is dropped without a message. What is passed on is the checked form, not
    // the raw one.
    const checked = validateExternalUrl(url);
    if (!checked.ok) return;
    api.openExternalUrl(checked.url).catch((error: unknown) => console.warn('[side-panel] not opened:', error));
  };
  // The list reports only an id, which is looked up in the same found array that the rows were
  // drawn from.
  return (
    <section data-testid="chat-side-panel-browser-visited" className="flex min-h-0 flex-col">
      <div className="flex shrink-0 p-2 pb-1">
        <PreviewSearchBox {...{ query, setQuery }} placeholder={t('chatPreviewRail.searchPlaceholder')} />
      </div>
      <h3 className="px-3 pt-1 text-meta font-medium text-muted-foreground">{t('chatPreviewRail.browserVisited')}</h3>
      <div className="min-h-0 overflow-y-auto">
        {found.length > 0 ? (
          <PreviewTargetList
            targets={found}
            selectedId={undefined}
            rowTestId="chat-side-panel-browser-row"
            onSelect={(id) => onOpen(found.find((target) => target.id === id)!)}
            onOpenUrlInSystemApp={openInBrowser}
          />
        ) : (
          <EmptyState title={t('chatPreviewRail.noBrowserTargets')} />
        )}
      </div>
    </section>
  );
}
