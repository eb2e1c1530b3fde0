/*
 * Draws the row at the head of a project's group: a toggle with avatar and name, or a rename field
 * in its place, followed by buttons for a new chat and the project's menu. The row keeps no state
 * of its own. What it shows arrives as props, and what the user does goes out through the actions
 * in the tree context, so a click only asks for the change and the row shows it once new props
 * come back.
 */
import { memo } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { cn } from '../../kit/class-names.ts';
import { Icon } from '../../kit/icon.tsx';
import { DefaultBadge } from '../projects/default-badge.tsx';
import type { OpenProject } from '../projects/open-projects.ts';
import { ProjectAvatar } from '../projects/project-avatar.tsx';
import { projectSlug } from '../projects/project-slug.ts';
import { InlineRename } from './inline-rename.tsx';
import { useTreeContext } from './tree-context.ts';
import { RowButton, RowEnd, TreeItem, type TreeItemPlace } from './tree-item.tsx';

export interface ProjectRowProps extends TreeItemPlace {
  project: OpenProject;
  name: string;
  expanded: boolean;
  /**
   * Shown only while the group is closed and the number is above zero.
   */
  count: number;
  pinned: boolean;
  /**
   * Dims the row and sets data-archived. When false, the attribute is left out altogether instead
   * of being 'false'.
   */
  archived: boolean;
  /**
   * While true, the rename field replaces the whole toggle button, so the avatar, the pin and the
   * badge are gone as well.
   */
  renaming: boolean;
}

// The head of a project's group in the list of all projects.
export const ProjectTreeRow = memo(function ProjectTreeRow(props: ProjectRowProps) {
  // The rest, `place`, goes to TreeItem as it is. Its rowKey is also needed by endRename, to find
  // the row that takes the focus back.
  const { project, name, expanded, count, pinned, archived, renaming, ...place } = props;
  const { t } = useI18n();
  const { actions, openMenu, endRename } = useTreeContext();
  const { projectRoot, isDefault } = project;
  // The slug serves the test ids alone. Actions are given the full projectRoot.
  const slug = projectSlug(projectRoot);
  // Names the state that is wanted and does not flip a stored one: an open group passes false. The
  // toggle button inside has no handler of its own and leaves its click to the row.
  const toggle = () => actions.toggleProject(projectRoot, !expanded);
  return (
    <TreeItem
      {...place}
      expanded={expanded}
      strong
      aria-selected={false}
      data-testid={`sidebar-project-${slug}`}
      data-archived={archived ? 'true' : undefined}
      className={cn(archived && 'opacity-60')}
      onClick={toggle}
    >
      {renaming ? (
        <InlineRename
          name={name}
          data-testid={`sidebar-project-rename-${slug}`}
          onCommit={(label) => actions.renameProject(projectRoot, label)}
          onEnd={(focusIsFree) => endRename(place.rowKey, focusIsFree)}
        />
      ) : (
        <button
          type="button"
          tabIndex={-1}
          data-testid={`sidebar-project-toggle-${slug}`}
          aria-label={t(expanded ? 'sidebar.collapseProjectGroup' : 'sidebar.expandProjectGroup', { project: name })}
          title={projectRoot}
          className="flex min-w-0 flex-1 items-center gap-1.5 text-left"
        >
          <Icon name={expanded ? 'chevronDown' : 'chevronRight'} className="size-3.5! text-muted-foreground" />
          <ProjectAvatar project={project} name={name} />
          {pinned && <Icon name="pin" className="size-3! text-muted-foreground" />}
          {/* Where the name needs the room, the badge falls out of the line. */}
          <span className="flex h-[1lh] min-w-0 flex-wrap content-start items-center gap-x-1.5 overflow-hidden">
            <span className="max-w-full truncate font-medium">{name}</span>
            {isDefault && <DefaultBadge />}
          </span>
        </button>
      )}
      <RowEnd
        width="w-12"
        buttons={
          <>
            <RowButton
              icon="newChat"
              label={t('sidebar.newProjectChat', { project: name })}
              data-testid={`sidebar-project-new-${slug}`}
              onClick={() => actions.newChat(project)}
            />
            <RowButton
              icon="more"
              label={t('sidebar.projectMenu')}
              data-testid={`sidebar-project-menu-${slug}`}
              onClick={(event) => openMenu(event.currentTarget)}
            />
          </>
        }
      >
        {!expanded && count > 0 && (
          <span data-testid={`sidebar-project-count-${slug}`} className="text-meta text-muted-foreground tabular-nums">
            {count}
          </span>
        )}
      </RowEnd>
    </TreeItem>
  );
});
