/*
 * Shows a searchable list of targets above a viewer for one of them. The query lives in
 * PreviewTargetsPanel, while the selection belongs to the caller: the panel works out which target
 * to show and reports back when that differs from the selected one. PreviewListSplit only lays out
 * what it is given, so it can serve another list with its own rows and texts.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import type { QorApi } from '../../qor-api.ts';
import { usePersistedSplitPercent } from '../frame/use-persisted-split-percent.ts';
import { VerticalSplitView } from '../frame/vertical-split-view.tsx';
import { PreviewSearchBox } from './preview-search-box.tsx';
import { fillsHeight, type PreviewTarget } from './preview-target.ts';
import { PreviewTargetList } from './preview-target-list.tsx';
import { PreviewTargetViewer } from './preview-target-viewer.tsx';

export interface PreviewTargetsPanelProps {
  api: QorApi;
  sessionId: string;
  targets: readonly PreviewTarget[];
  selectedId: string | undefined;
  onSelect: (id: string) => void;
}

/** Everything of the conversation that can be looked at, and the one that is. */
export function PreviewTargetsPanel({ api, sessionId, targets, selectedId, onSelect }: PreviewTargetsPanelProps) {
  const { t } = useI18n();
  const [query, setQuery] = useState('');
  const found = targets.filter((target) => matchesQuery(target, query));
  // Keeps the selected target while it matches the query and otherwise takes the first match;
  // undefined when nothing matches.
  const shown = found.find(({ id }) => id === selectedId) ?? found[0];
  // Lets the effect call the latest onSelect without running again whenever the caller passes a
  // new function.
  const select = useEffectEvent(onSelect);
  useEffect(() => {
    // Brings the caller's selection in line with what is shown. If b is selected and the query
    // leaves a and c, a is shown and selected, and clearing the query does not return to b.
    // Without a match the selection stays as it was.
    if (shown && shown.id !== selectedId) select(shown.id);
  }, [shown, selectedId]);
  return (
    <PreviewListSplit
      {...{ api, sessionId, query, setQuery, onSelect }}
      placeholder={t('chatPreviewRail.searchPlaceholder')}
      rows={found}
      selectedTarget={shown}
      emptyText={t('chatPreviewRail.noPreviewTargets')}
      rowTestId="chat-preview-target-row"
    />
  );
}

/** Letter case and blanks around the words do not count. */
export function matchesQuery(target: PreviewTarget, query: string, ...more: (string | undefined)[]): boolean {
  // The query is one phrase, not a set of words: 'read file' must occur as such within a single
  // field. A blank query matches everything.
  const words = query.trim().toLowerCase();
  const { title, subtitle, sourceLabel, toolName } = target;
  return (
    words === '' ||
    [title, subtitle, sourceLabel, toolName, ...more].some((text) => text?.toLowerCase().includes(words))
  );
}

export interface PreviewListSplitProps extends Pick<PreviewTargetsPanelProps, 'api' | 'sessionId' | 'onSelect'> {
  query: string;
  setQuery: (query: string) => void;
  placeholder: string;
  rows: readonly PreviewTarget[];
  /**
   * Passed apart from the rows, so the two halves can be empty independently of each other.
   */
  selectedTarget: PreviewTarget | undefined;
  emptyText: string;
  rowTestId: string;
}

export function PreviewListSplit(props: PreviewListSplitProps) {
  const { api, sessionId, query, setQuery, placeholder, rows, selectedTarget, emptyText, rowTestId, onSelect } = props;
  const { t } = useI18n();
  const split = usePersistedSplitPercent(api, 'sidePanelSplitPreviewPercent');
  // The same message stands in for the list when there are no rows and for the viewer when nothing
  // is selected.
  const empty = <EmptyState title={emptyText} />;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 p-2">
        <PreviewSearchBox {...{ query, setQuery, placeholder }} />
      </div>
      <VerticalSplitView
        topPercent={split.topPercent}
        onDragChange={split.setTopPercent}
        onCommit={split.commitTopPercent}
        ariaLabel={t('chatPreviewRail.resizePreviewPanels')}
        testId="chat-side-panel-preview-split-layout"
        separatorTestId="chat-side-panel-preview-splitter"
        top={
          rows.length > 0 ? (
            <PreviewTargetList targets={rows} selectedId={selectedTarget?.id} {...{ rowTestId, onSelect }} />
          ) : (
            empty
          )
        }
        bottom={
          selectedTarget ? (
            <div className={fillsHeight(selectedTarget) ? 'flex min-h-0 flex-1 flex-col' : undefined}>
              <PreviewTargetViewer key={selectedTarget.id} {...{ api, sessionId }} target={selectedTarget} />
            </div>
          ) : (
            empty
          )
        }
      />
    </div>
  );
}
