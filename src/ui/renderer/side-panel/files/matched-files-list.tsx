/*
 * Shows the files that pass the `changed` filter and the query as one flat list of buttons. It
 * builds the same tree as the file tree does, but without any folder listings, and then flattens
 * it with `filesOf`. A click hands the path, the touched file if there is one, and the root to
 * `onOpenFile`.
 */
import { useMemo } from 'react';
import { FileChangeCounts } from '../../chat/transcript/changes/changed-lines.tsx';
import { PathText } from '../../chat/transcript/changes/file-name.tsx';
import { fileKey, type TurnChanges } from '../../chat/transcript/changes/turn-changes.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { EmptyState } from '../../kit/empty-state.tsx';
import { Icon } from '../../kit/icon.tsx';
import { fileIconForName } from '../previews/preview-target.ts';
import type { TouchedFile } from './touched-files.ts';
import { relativePath } from './workspace-file-tree.tsx';
import { buildWorkspaceFileTree, filesOf } from './workspace-file-tree-nodes.ts';

export interface MatchedFilesListProps {
  files: readonly TouchedFile[];
  changes: Pick<TurnChanges, 'workspaceRoot' | 'changedFiles'>;
  query: string;
  selectedPath: string | undefined;
  onOpenFile: (path: string, file: TouchedFile | undefined, root: string | null) => void;
}

/**
 * With no listed entries the tree holds just the files from `files` and `changes`, and the folders
 * above them.
 */
const notListed = new Map<string, never[]>();

/** The files that the agent changed, in one list. */
export function MatchedFilesList({ files, changes, query, selectedPath, onOpenFile }: MatchedFilesListProps) {
  const { t } = useI18n();
  // A missing `workspaceRoot` becomes null, the form that the tree sources and `onOpenFile` take.
  const { workspaceRoot: root = null, changedFiles } = changes;
  const found = useMemo(() => {
    // Without a root there are no roots either, so each file counts as outside and comes back in
    // `outsideNodes`; such rows show their full path.
    const roots = root === null ? [] : [root];
    const sources = { root, roots, childrenByPath: notListed, files, changes: changedFiles } as const;
    const { nodes, outsideNodes } = buildWorkspaceFileTree({ ...sources, filter: 'changed', query });
    // Files inside the root come first, then those outside; each part keeps its own sorting.
    return [...filesOf(nodes), ...filesOf(outsideNodes)];
  }, [root, files, changedFiles, query]);
  if (found.length === 0) return <EmptyState title={t('chatPreviewRail.emptyState')} />;
  // Node paths are keys made by `fileKey` with the root as base, so the selected path needs the
  // same treatment or the comparison below could miss.
  const selected = selectedPath === undefined ? undefined : fileKey(selectedPath, root ?? undefined);
  return (
    <ul data-testid="chat-side-panel-matched-files" className="p-1">
      {found.map(({ path, name, file, change }) => (
        <li key={path}>
          <button
            type="button"
            data-testid="chat-side-panel-fs-file"
            title={path}
            aria-current={path === selected || undefined}
            onClick={() => onOpenFile(path, file, root)}
            className={cn(
              'focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui hover:bg-accent/60',
              path === selected && 'bg-accent',
            )}
          >
            <Icon name={fileIconForName(name)} className="text-muted-foreground" />
            <PathText path={root === null ? path : relativePath(root, path)} className="flex-1" />
            {change && (
              <FileChangeCounts
                change={change}
                operationTitle={t(`chatPreviewRail.fileOperation.${change.operation}`)}
              />
            )}
          </button>
        </li>
      ))}
    </ul>
  );
}
