/*
 * Puts the list of files that the agent changed above a view of one of them, with a movable split
 * between the two. The parent holds the chosen path, and the row to show is worked out from it and
 * the changes on each render. A row that has a review and a turn gets the change detail, from
 * which references can be put into the message draft; any other row gets a plain file preview.
 */
import { useState } from 'react';
import { formatFileReference, type FileReference } from '../../../../shared/file-references.ts';
import type { ToolGroupEntry } from '../../../../shared/transcript-entries.ts';
import type { PaneStores } from '../../chat/pane/pane-stores.ts';
import { TurnChangeDetail } from '../../chat/transcript/changes/turn-change-detail.tsx';
import { useI18n } from '../../i18n-provider.tsx';
import { EmptyState } from '../../kit/empty-state.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { MatchedFilesList } from '../files/matched-files-list.tsx';
import { usePersistedSplitPercent } from '../frame/use-persisted-split-percent.ts';
import { VerticalSplitView } from '../frame/vertical-split-view.tsx';
import { FileTargetPreview } from '../previews/file-target-preview.tsx';
import { PreviewSearchBox } from '../previews/preview-search-box.tsx';
import { useTurnChanges } from '../use-turn-changes.ts';

interface TurnReviewTabProps {
  pane: PaneStores;
  groups: readonly ToolGroupEntry[];
  selectedPath: string | undefined;
  onSelect: (path: string) => void;
}

/** What the agent changed, and the lines of its latest turn, which a message can point at. */
export function TurnReviewTab({ pane, groups, selectedPath, onSelect }: TurnReviewTabProps) {
  const { t } = useI18n();
  const split = usePersistedSplitPercent(useWindowService('api'), 'sidePanelSplitPreviewPercent');
  const { files, changes } = useTurnChanges(pane, groups);
  const [query, setQuery] = useState('');
  const { changedFiles, latestFiles, review, workspaceRoot } = changes;
  // The chosen path wins as long as it is among the changed files. If it is not, the first file of
  // the latest turn is taken, then the first of all, so an outdated choice does not leave the
  // lower half empty.
  const row = changedFiles.find(({ path }) => path === selectedPath) ?? latestFiles[0] ?? changedFiles[0];
  // This return must stay below the hooks, which have to run in the same order on every render.
  // Past it there is at least one changed file, so row is set.
  if (changedFiles.length === 0) return <EmptyState title={t('chatPreviewRail.reviewEmpty')} />;

  const { draft } = pane;
  const refer = (reference: FileReference) => {
    // The number is asked of the draft for each reference, and the space at the end keeps it apart
    // from what is typed next.
    draft.insertAtCursor(`${formatFileReference(draft.nextNumber(), reference)} `);
    draft.focus();
  };
  const referFile = (path: string) => {
    // Does nothing without a review or when the path is not in it. The range spans the whole file:
    // 40 lines give 1 to 40, and an empty file gives 1 to 1, so that the end does not fall before
    // the start.
    const file = review?.files.find((other) => other.path === path);
    if (review && file) refer({ path, startLine: 1, endLine: Math.max(1, file.lineCount), turnId: review.turnId });
  };
  // Takes the path of row and not selectedPath, so the marked file is the one shown below even
  // after a fallback. The query goes to the list alone: a search does not change the preview.
  const list = <MatchedFilesList {...{ files, changes, query }} selectedPath={row?.path} onOpenFile={onSelect} />;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 p-2">
        <PreviewSearchBox {...{ query, setQuery }} placeholder={t('chatPreviewRail.searchFiles')} />
      </div>
      <VerticalSplitView
        topPercent={split.topPercent}
        onDragChange={split.setTopPercent}
        onCommit={split.commitTopPercent}
        ariaLabel={t('chatPreviewRail.resizePreviewPanels')}
        testId="chat-side-panel-review-split-layout"
        separatorTestId="chat-side-panel-review-splitter"
        top={list}
        bottom={
          row?.review && row.turnId ? (
            <TurnChangeDetail
              file={row.review}
              turnId={row.turnId}
              {...(row.review.referenceable && { onReference: refer, onFileReference: referFile })}
            />
          ) : (
            row && (
              <FileTargetPreview
                key={row.path}
                target={{
                  id: `review:${row.path}`,
                  kind: 'file',
                  path: row.path,
                  title: row.displayPath,
                  sourceLabel: '',
                  createdOrder: 0,
                  ...(workspaceRoot && { workspaceRoot }),
                }}
              />
            )
          )
        }
      />
    </div>
  );
}
