/*
 * Draws the project tree with its expandable folders and handles mouse, keyboard and context menu.
 * `WorkspaceFileTree` owns the focus and one key handler for the whole tree; `TreeLevel` and
 * `FolderContent` call each other to draw the nested levels, and `FileRow` draws a single entry.
 * Expansion and loading state come in through `listings`, and changes to them leave through
 * callbacks. Both the key handling and the drawing follow `listings.expanded`, so they agree on
 * which folders are open.
 */
import { type KeyboardEvent, useRef, useState } from 'react';
import { isPathWithin } from '../../../../shared/path-within.ts';
import { FileChangeCounts } from '../../chat/transcript/changes/changed-lines.tsx';
import { useNativeContextMenu } from '../../hooks/native-menus.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { fileIconForName } from '../previews/preview-target.ts';
import type { ListingsState } from './folder-listings.ts';
import type { TouchedFile } from './touched-files.ts';
import { stepOfKey, type TreeRow, TypeAhead, visibleRows } from './tree-rows.ts';
import type { FileTreeNode, TreeFilter } from './workspace-file-tree-nodes.ts';

export interface WorkspaceFileTreeProps {
  nodes: readonly FileTreeNode[];
  /**
   * Must be written in the same form as the node paths, because `relativePath` compares with it
   * and cuts by its length.
   */
  root: string;
  listings: ListingsState;
  filter: TreeFilter;
  selectedPath: string | undefined;
  onOpenFile: (path: string, file: TouchedFile | undefined, root: string) => void;
  onToggleFolder: (path: string) => void;
  onRetry: (path: string) => void;
  onReveal: (path: string) => void;
}

export function WorkspaceFileTree(props: WorkspaceFileTreeProps) {
  const { nodes, root, listings, onOpenFile, onToggleFolder } = props;
  const { t } = useI18n();
  const tree = useRef<HTMLDivElement>(null);
  // The state initializer keeps one instance over all renders; a new one each time would forget
  // the letters typed so far.
  const [typeAhead] = useState(() => new TypeAhead());
  const [wished, setFocused] = useState<string>();
  const rows = visibleRows(nodes, listings.expanded, root);
  // The wished row can vanish when a folder closes or the filter changes. The first row then takes
  // over, so that one row stays reachable by Tab.
  const focusedPath = rows.some(({ node }) => node.path === wished) ? wished : rows[0]?.node.path;

  const focus = (path: string) => {
    setFocused(path);
    // A path may hold quotes or other characters with a meaning in selectors, hence the escape.
    tree.current?.querySelector<HTMLElement>(`[data-path="${CSS.escape(path)}"]`)?.focus();
  };
  // Clicks, keys and the menu's open entry all come through here, so they treat folders and files
  // alike.
  const act = ({ node, isFolder }: Pick<TreeRow, 'node' | 'isFolder'>) =>
    isFolder ? onToggleFolder(node.path) : onOpenFile(node.path, node.file, root);
  const press = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    // Combinations with these modifiers are left to others, such as shortcuts; Shift is let
    // through so that capitals can be typed.
    if (ctrlKey || metaKey || altKey || rows.length === 0) return;
    if (!(event.target as Element).matches('[role="treeitem"]')) return; // a button in the tree has keys of its own
    const step = stepOfKey(key, rows, focusedPath, listings.expanded, root);
    // Printable characters have a `key` of length 1 and go on to the type-ahead. Longer names that
    // mean no step, such as `Tab` or `Escape`, keep their usual effect.
    if (!step && key.length !== 1) return;
    // This also covers `stay`: an arrow key at the end of the list must not scroll the panel
    // instead.
    event.preventDefault();
    if (!step) {
      const found = typeAhead.find(key, rows, focusedPath);
      if (found) focus(found);
    } else if (step !== 'stay') {
      if ('focus' in step) focus(step.focus);
      else act('toggle' in step ? step.toggle : step.open);
    }
  };
  return (
    <div ref={tree} role="tree" aria-label={t('chatPreviewRail.tab.file')} onKeyDown={press} className="p-1">
      <TreeLevel {...props} depth={0} focusedPath={focusedPath} onFocus={setFocused} onUse={act} />
    </div>
  );
}

interface TreeLevelProps extends WorkspaceFileTreeProps {
  /**
   * Counts from 0 at the top; `aria-level` counts from 1, so a row adds one.
   */
  depth: number;
  focusedPath: string | undefined;
  onFocus: (path: string) => void;
  onUse: (row: Pick<TreeRow, 'node' | 'isFolder'>) => void;
}

function TreeLevel(props: TreeLevelProps) {
  const { nodes, listings, depth } = props;
  // `nodes` reaches each row along with the other props and gives it the size of its set, so every
  // level has to pass its own siblings.
  return nodes.map((node, index) => {
    const isOpen = node.type === 'directory' && listings.expanded.has(node.path);
    return (
      <div key={node.path} role="none">
        <FileRow {...props} node={node} isOpen={isOpen} place={index + 1} />
        {isOpen && (
          <div role="group">
            <FolderContent {...props} folder={node} depth={depth + 1} />
          </div>
        )}
      </div>
    );
  });
}

/**
 * Checks the states in a fixed order: first load, error, empty, and last the children with a
 * possible note that the listing was cut short.
 */
function FolderContent({ folder, ...props }: TreeLevelProps & { folder: FileTreeNode }) {
  const { listings, depth, onRetry } = props;
  const { t } = useI18n();
  const { path, children } = folder;
  // Undefined for a folder that was never listed, for example one that is known only from a
  // touched file below it; its children are then drawn without notes.
  const listing = listings.folders.get(path);
  const note = (id: string, text: string) => (
    <p
      data-testid={`chat-side-panel-fs-${id}`}
      style={{ paddingLeft: indentOf(depth) }}
      className="py-1 pr-2 text-meta text-muted-foreground"
    >
      {text}
    </p>
  );
  // During a reload the known children stay on screen; the loading note appears only when there is
  // nothing else to show.
  if (listing?.isLoading && children.length === 0) {
    return note('child-loading', t('chatPreviewRail.filePreviewLoading'));
  }
  // The error takes the place of any children. A retry through `FolderListings.list` clears it at
  // once, since the loading note is written without an error.
  if (listing?.error) {
    return (
      <button
        type="button"
        data-testid="chat-side-panel-fs-child-error"
        style={{ paddingLeft: indentOf(depth) }}
        onClick={() => onRetry(path)}
        className="focus-inside min-h-8 w-full rounded-control pr-2 text-left text-meta text-destructive hover:bg-accent/60"
      >
        {t('chatPreviewRail.dirLoadError')} · {t('common.retry')}
      </button>
    );
  }
  // `#select` keeps a childless folder only without filter and query, so this note does not appear
  // merely because a search hid everything.
  if (listing?.isListed && children.length === 0) return note('empty', t('chatPreviewRail.dirEmpty'));
  return (
    <>
      <TreeLevel {...props} nodes={children} />
      {listing?.truncated && note('truncated', t('chatPreviewRail.dirTruncated'))}
    </>
  );
}

/**
 * Depth 0 gives 8px and depth 3 gives 44px, but never more than 14% of the container's width, so
 * deep rows in a narrow panel keep room for their names.
 */
const indentOf = (depth: number): string => `min(${8 + 12 * depth}px, 14%)`;

interface FileRowProps extends TreeLevelProps {
  node: FileTreeNode;
  isOpen: boolean;
  place: number;
}

function FileRow(props: FileRowProps) {
  const { node, isOpen, place, nodes, depth, root, filter, focusedPath, selectedPath, onFocus, onUse } = props;
  const { t } = useI18n();
  const openMenu = useNativeContextMenu();
  const { name, path, type, change, changedDescendants } = node;
  const isFolder = type === 'directory';
  // Folders are never marked as selected. The selected path is compared as it comes, so it must
  // already have the form of a node path.
  const isSelected = !isFolder && path === selectedPath;
  const copy = (text: string) => void navigator.clipboard.writeText(text);
  return (
    <div
      role="treeitem"
      aria-level={depth + 1}
      aria-posinset={place}
      aria-setsize={nodes.length}
      aria-expanded={isFolder ? isOpen : undefined}
      aria-selected={isSelected}
      tabIndex={path === focusedPath ? 0 : -1}
      data-path={path}
      data-testid={isFolder ? 'chat-side-panel-fs-folder' : 'chat-side-panel-fs-file'}
      title={path}
      style={{ paddingLeft: indentOf(depth) }}
      onFocus={() => onFocus(path)}
      onClick={({ currentTarget }) => {
        // Focusing runs `onFocus`, which stores this path, so the next arrow key starts from the
        // clicked row.
        currentTarget.focus();
        onUse({ node, isFolder });
      }}
      onContextMenu={(event) =>
        openMenu(event, 'workspace-entry', {
          'workspace.open': () => onUse({ node, isFolder }),
          'workspace.reveal': () => props.onReveal(path),
          'workspace.copy-path': () => copy(path),
          'workspace.copy-relative-path': () => copy(relativePath(root, path)),
        })
      }
      className={cn(
        'focus-inside flex h-8 w-full cursor-default items-center gap-1.5 rounded-control pr-2 text-ui hover:bg-accent/60',
        isSelected && 'bg-accent',
      )}
    >
      <Icon
        name={isFolder ? (isOpen ? 'chevronDown' : 'chevronRight') : fileIconForName(name)}
        className="text-muted-foreground"
      />
      <span
        className={cn(
          'min-w-0 flex-1 truncate',
          change?.operation === 'delete' && 'text-muted-foreground line-through',
        )}
      >
        {name}
      </span>
      {isFolder ? (
        changedDescendants > 0 &&
        (filter === 'all' || !isOpen) && (
          <span
            role="img"
            data-testid="chat-side-panel-folder-changes"
            aria-label={t('chatPreviewRail.changedDescendants', { count: changedDescendants })}
            title={t('chatPreviewRail.changedDescendants', { count: changedDescendants })}
            className="shrink-0 rounded-full border border-border px-1.5 text-tiny tabular-nums"
          >
            {changedDescendants}
          </span>
        )
      ) : (
        <FileMarks node={node} />
      )}
    </div>
  );
}

function FileMarks({ node: { session, file, change } }: { node: FileTreeNode }) {
  const { t } = useI18n();
  // A file that is done gets no mark. `error` is renamed to `failed` for its translation key,
  // while other statuses become part of the key unchanged and need a text under that name.
  const status = file && file.status !== 'done' && `toolGroupCard.${file.status === 'error' ? 'failed' : file.status}`;
  return (
    <>
      {session && (
        <span
          data-testid="chat-side-panel-file-session-badge"
          className="shrink-0 rounded-code border border-border px-1 text-tiny text-muted-foreground"
        >
          {t('chatPreviewRail.sessionFileBadge')}
        </span>
      )}
      {status && (
        <span
          data-testid="chat-side-panel-file-state"
          className={cn('shrink-0 text-meta', file.status === 'error' ? 'text-destructive' : 'text-muted-foreground')}
        >
          {t(status)}
        </span>
      )}
      {change && (
        <FileChangeCounts change={change} operationTitle={t(`chatPreviewRail.fileOperation.${change.operation}`)} />
      )}
    </>
  );
}

/**
 * With root `/p/app`, `/p/app/src/a.ts` gives `src/a.ts` and the root itself gives `app`. A path
 * outside the root comes back whole, and so does one for which nothing would be left.
 */
export function relativePath(root: string, path: string): string {
  if (path === root) return path.slice(path.lastIndexOf('/') + 1) || path;
  return (isPathWithin(root, path) && path.slice(root.length).replace(/^\/+/, '')) || path;
}
