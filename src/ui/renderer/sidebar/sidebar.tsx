/*
 * Draws the sidebar as a narrow rail or as an open column with the tree. Both forms are put
 * together from largely the same parts, which take their shape from `collapsed`. `onToggle` ends
 * at the collapse button, while `onDone` goes to the launchers, search, tree, views and settings.
 * In the open form `onDone` is also handed to the focus hold that applies while the sidebar lies
 * open over the window.
 */
import { useEffect, useRef, useState } from 'react';
import { RAIL_CONTROL_SIZE_CLASS } from '../../../shared/shell-geometry.ts';
import { useShortcutLabel } from '../hooks/shortcut-store.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon } from '../kit/icon.tsx';
import { useSidebar } from '../shell/sidebar-state.ts';
import type { SidebarSectionProps } from '../shell/slots.ts';
import { Launchers } from './launchers.tsx';
import { holdFocus } from './overlay-focus.ts';
import { SidebarPreview } from './preview/sidebar-preview.tsx';
import { ProjectAvatar } from './projects/project-avatar.tsx';
import { ProjectMenu } from './projects/project-menu.tsx';
import { useProjectModel } from './projects/project-model.ts';
import { useProjectSelection } from './projects/project-selection.ts';
import { SearchButton } from './search-button.tsx';
import { SidebarRail } from './sidebar-rail.tsx';
import { SidebarTree } from './tree/sidebar-tree.tsx';
import { SettingsButton, ViewButtons } from './views/view-buttons.tsx';

// Everything that leads somewhere in the window: projects, what is in them, and the other views.
export default function Sidebar({ collapsed, overlay, onToggle, onDone }: SidebarSectionProps) {
  // The two forms are different components to React, so folding or unfolding mounts their parts
  // anew and drops local state, such as an open project menu. Only the open form is wrapped in the
  // preview.
  if (collapsed) return <Rail onToggle={onToggle} onDone={onDone} />;
  return (
    <SidebarPreview>
      <Open overlay={overlay} onToggle={onToggle} onDone={onDone} />
    </SidebarPreview>
  );
}

/**
 * Sidebar has already decided on `collapsed`, so neither form receives it. Rail leaves out
 * `overlay` too, since only Open acts on it.
 */
type Form = Omit<SidebarSectionProps, 'collapsed'>;

function Rail({ onToggle, onDone }: Omit<Form, 'overlay'>) {
  return (
    <SidebarRail
      project={<ProjectSwitcher collapsed />}
      launchers={
        <>
          <Launchers collapsed onDone={onDone} />
          <SearchButton collapsed onDone={onDone} />
        </>
      }
      views={<ViewButtons collapsed onDone={onDone} />}
      footer={
        <>
          <SettingsButton collapsed onDone={onDone} />
          <CollapseToggle collapsed onToggle={onToggle} />
        </>
      }
    />
  );
}

function Open({ overlay, onToggle, onDone }: Form) {
  const { t } = useI18n();
  const element = useRef<HTMLElement>(null);
  const { openOver } = useSidebar();
  // Both are needed: with `overlay` true but `openOver` false, the focus is left where it is.
  const holds = overlay && openOver;
  // What `holdFocus` returns becomes the effect's cleanup, so the hold ends when `holds` turns
  // false or the sidebar unmounts. A changed `onDone` also ends it and starts another, so callers
  // should keep that function stable between renders.
  useEffect(() => (holds && element.current ? holdFocus(element.current, onDone) : undefined), [holds, onDone]);
  // A `tabIndex` of -1 lets code focus the nav itself without adding a Tab stop.
  // `--sidebar-ground` tells what is inside which colour it lies on, and that differs for an
  // overlay.
  return (
    <nav
      ref={element}
      tabIndex={-1}
      aria-label={t('sidebar.ariaLabel')}
      data-testid="sidebar"
      data-sidebar-preview-boundary=""
      className={cn(
        'flex min-h-0 flex-1 flex-col gap-0.5 outline-none',
        overlay ? '[--sidebar-ground:hsl(var(--background))]' : '[--sidebar-ground:var(--ground)]',
      )}
    >
      <ProjectSwitcher />
      <Launchers collapsed={false} onDone={onDone} />
      <SearchButton collapsed={false} onDone={onDone} />
      <SidebarTree onDone={onDone} />
      <div className="flex shrink-0 flex-col border-t border-border-subtle pt-1">
        <ViewButtons collapsed={false} onDone={onDone} />
        <div className="flex items-center">
          <div className="min-w-0 flex-1">
            <SettingsButton collapsed={false} onDone={onDone} />
          </div>
          <CollapseToggle onToggle={onToggle} />
        </div>
      </div>
    </nav>
  );
}

function ProjectSwitcher({ collapsed = false }: { collapsed?: boolean }) {
  const { t } = useI18n();
  const model = useProjectModel();
  const { selection, selectedProject: project } = useProjectSelection();
  const [open, setOpen] = useState(false);
  // Three cases: the name of the selected project, "all projects" when there is a selection
  // without a single project, and a general label while there is no selection yet.
  const name = project ? model.projectName(project) : t(selection ? 'sidebar.allProjects' : 'sidebar.projectsTab');
  // ProjectMenu is controlled from here and wraps the button, which has no click handler of its
  // own. On the rail the name is not drawn, so `aria-label` carries it. The tooltip prefers the
  // full path, which tells projects of the same name apart.
  return (
    <ProjectMenu model={model} open={open} onOpenChange={setOpen} side={collapsed ? 'right' : 'bottom'}>
      <button
        type="button"
        aria-label={collapsed ? name : undefined}
        title={project?.projectRoot ?? name}
        data-testid="sidebar-project-switcher"
        className={cn(
          'focus-inside flex shrink-0 items-center rounded-control text-ui hover:bg-accent/60 aria-expanded:bg-accent',
          collapsed ? `${RAIL_CONTROL_SIZE_CLASS} justify-center` : 'h-8 gap-2 px-2 text-left',
        )}
      >
        <ProjectAvatar project={project} name={name} size={collapsed ? 'md' : 'sm'} />
        {!collapsed && (
          <>
            <span className="min-w-0 flex-1 truncate font-semibold">{name}</span>
            <Icon name="chevronsUpDown" className="size-3.5! text-muted-foreground" />
          </>
        )}
      </button>
    </ProjectMenu>
  );
}

function CollapseToggle({ collapsed = false, onToggle }: { collapsed?: boolean; onToggle: () => void }) {
  const { t } = useI18n();
  // Can be empty, in which case the tooltip is the label alone.
  const shortcut = useShortcutLabel('sidebar.toggleVisibility');
  // Names what a click will do, not the present state: a collapsed sidebar offers to expand.
  const label = t(collapsed ? 'sidebar.expand' : 'sidebar.collapse');
  return (
    <button
      type="button"
      aria-label={label}
      title={shortcut ? `${label}  ${shortcut}` : label}
      data-testid="sidebar-collapse-toggle"
      onClick={onToggle}
      className={cn(
        'focus-inside ml-auto flex shrink-0 items-center justify-center rounded-control text-muted-foreground',
        'hover:bg-accent/60 hover:text-foreground',
        collapsed ? RAIL_CONTROL_SIZE_CLASS : 'size-8',
      )}
    >
      <Icon name="panelLeft" />
    </button>
  );
}
