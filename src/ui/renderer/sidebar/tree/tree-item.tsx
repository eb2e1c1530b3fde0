/*
 * Draws the common frame of a tree row: its guide columns, then what the caller puts in it.
 * TreeItem sets the tree roles, the level and the tab index from the place it is handed, and names
 * itself the group/row that RowEnd and its buttons watch for hover and focus. RowEnd therefore
 * swaps its content only inside a TreeItem. Guides stands apart so that a row which is no tree
 * item can still be indented the same way.
 */
import type { ComponentProps, ReactNode } from 'react';
import { cn } from '../../kit/class-names.ts';
import { Icon, type IconName } from '../../kit/icon.tsx';
import type { Guide } from './tree-guides.ts';

export interface TreeItemPlace {
  rowKey: string;
  level: number;
  /** One word for each column before the row. */
  guides: string;
  /** The row that the Tab key comes to. */
  isTabStop: boolean;
}

interface TreeItemProps extends TreeItemPlace, Omit<ComponentProps<'div'>, 'ref'> {
  expanded?: boolean | undefined;
  strong?: boolean;
  selected?: boolean;
}

export function TreeItem(props: TreeItemProps) {
  // What is left in rest is spread after the fixed attributes, so a caller's tabIndex or role
  // would replace the one set here. The className is taken out first because it has to be merged,
  // not replaced.
  const {
    rowKey,
    level,
    guides,
    isTabStop,
    expanded,
    strong = false,
    selected = false,
    className,
    children,
    ...rest
  } = props;
  return (
    <div
      role="treeitem"
      data-tree-key={rowKey}
      tabIndex={isTabStop ? 0 : -1}
      aria-level={level}
      aria-expanded={expanded}
      className={cn(
        'group/row focus-inside relative flex h-8 items-center gap-1.5 rounded-control pr-1 pl-2 text-ui',
        selected ? 'bg-accent' : 'hover:bg-accent/60',
        strong || selected ? 'text-foreground' : 'text-muted-foreground',
        className,
      )}
      {...rest}
    >
      <Guides guides={guides} />
      {children}
    </div>
  );
}

export function Guides({ guides }: { guides: string }) {
  // Rows at level 1 have no columns. Splitting an empty string would still give one empty word,
  // which has no entry in guideLines, and the map over it would throw.
  if (!guides) return null;
  return (
    <span data-testid="tree-indent-guides" aria-hidden="true" className="flex h-full shrink-0">
      {guides.split(' ').map((kind, column) => (
        <span key={column} data-tree-guide={kind} className="relative h-full w-4">
          {guideLines[kind as Guide].map((line) => (
            <span key={line} className={cn('absolute border-border', line)} />
          ))}
        </span>
      ))}
    </span>
  );
}

const elbow = 'top-1/2 left-2 w-1.5 border-t';
/**
 * The vertical line of a last branch stops at half height, where the elbow leaves it; that of a
 * mid branch runs on to the next row. So "blank last" is one empty column and then a closing
 * corner.
 */
const guideLines: Record<Guide, string[]> = {
  line: ['inset-y-0 left-2 border-l'],
  mid: ['inset-y-0 left-2 border-l', elbow],
  last: ['top-0 left-2 h-1/2 border-l', elbow],
  blank: [],
};

interface RowButtonProps extends Omit<ComponentProps<'button'>, 'children'> {
  label: string;
  icon: IconName;
}

/** A button of a row. The row itself is what the keyboard comes to, and offers the same in its menu. */
export function RowButton({ label, icon, className, onClick, ...rest }: RowButtonProps) {
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={label}
      title={label}
      onClick={(event) => {
        // The button lies inside the row, so without this its click would also reach the click
        // handler of the row.
        event.stopPropagation();
        onClick?.(event);
      }}
      className={cn(
        'flex size-6 shrink-0 items-center justify-center rounded-control text-muted-foreground',
        'hover:bg-accent hover:text-foreground',
        className,
      )}
      {...rest}
    >
      <Icon name={icon} className="size-3.5!" />
    </button>
  );
}

/** The end of a row: something to read at rest, and in the same place its buttons while the row is pointed at. */
export function RowEnd({ children, buttons, width }: { children?: ReactNode; buttons?: ReactNode; width: string }) {
  // The buttons lie over the resting content and only the opacity changes, so the row keeps its
  // layout when pointed at. Without buttons the content stays visible on hover.
  return (
    <span className={cn('relative flex h-full shrink-0 items-center justify-end', width)}>
      <span
        className={cn(
          'flex items-center pr-1.5',
          buttons && 'group-focus-visible/row:opacity-0 group-hover/row:opacity-0',
        )}
      >
        {children}
      </span>
      {buttons && (
        <span className="absolute inset-y-0 right-0 flex items-center opacity-0 group-focus-visible/row:opacity-100 group-hover/row:opacity-100">
          {buttons}
        </span>
      )}
    </span>
  );
}
