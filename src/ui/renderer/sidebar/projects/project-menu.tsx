/*
 * Shows a searchable popover for switching to a project, to all projects, or to adding a new one.
 * The model supplies the lists and the actions; this code turns them into sections of options,
 * built anew for each query. The caller owns the open state, and every choice asks it to close the
 * menu before the action runs.
 */
import type { ReactNode } from 'react';
import { projectRootEquals } from '../../../../shared/project-names.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Icon } from '../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';
import { DefaultBadge } from './default-badge.tsx';
import type { OpenProject } from './open-projects.ts';
import { ProjectAvatar } from './project-avatar.tsx';
import { type ComboboxOption, type ComboboxSection, ProjectCombobox } from './project-combobox.tsx';
import { matchingProjects, type ProjectModel } from './project-model.ts';
import { projectSlug } from './project-slug.ts';

interface ProjectMenuProps {
  model: ProjectModel;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  side?: 'bottom' | 'right';
  /** The button that opens it. */
  children: ReactNode;
}

/**
 * Limits only what this menu shows; the model's recent list may be longer.
 */
const MAX_RECENT = 3;

// Goes from one project to another, or to all of them.
export function ProjectMenu({ model, open, onOpenChange, side = 'bottom', children }: ProjectMenuProps) {
  const { t } = useI18n();
  const { selection, projects, recent, projectName, onSelectRoot, onSelectAll, onAddProject } = model;
  // Wraps an action as a pick handler. Closing comes first, so the menu is already told to close
  // when the action changes the selection or asks for a folder.
  const picking = (action: () => void) => () => {
    onOpenChange(false);
    action();
  };

  // The section is part of the key because one project can be listed twice, as `recent:/b` and as
  // `project:/b`; without it the two rows would share a key.
  const projectOption = (section: 'recent' | 'project', project: OpenProject): ComboboxOption => {
    const { projectRoot, isDefault } = project;
    // Compares through the shared helper instead of ===, so the test follows the same rules for
    // roots as other code that uses it.
    const selected = selection?.kind === 'root' && projectRootEquals(selection.root, projectRoot);
    return {
      key: `${section}:${projectRoot}`,
      testId: `project-menu-${section}-${projectSlug(projectRoot)}`,
      label: projectName(project),
      icon: <ProjectAvatar project={project} name={projectName(project)} />,
      selected,
      detail: selected ? <Viewing /> : isDefault && <DefaultBadge />,
      onPick: picking(() => onSelectRoot(projectRoot)),
    };
  };

  const sectionsFor = (query: string): ComboboxSection[] => {
    // Spaces alone count as no query. The rows for all projects and for recent ones appear only
    // then; a real query leaves the matches and the row for adding.
    const blank = query.trim() === '';
    const matching = matchingProjects(model, query).map((project) => projectOption('project', project));
    const add: ComboboxOption = {
      key: 'add',
      testId: 'project-menu-add',
      label: t('sidebar.projectMenuAddProject'),
      icon: <AddMark />,
      detail: t('sidebar.projectMenuAddHint'),
      onPick: picking(onAddProject),
    };
    const all: ComboboxOption = {
      key: 'all',
      testId: 'project-menu-all',
      label: t('sidebar.allProjects'),
      icon: <ProjectAvatar name={t('sidebar.allProjects')} />,
      selected: selection?.kind === 'all',
      detail: t('sidebar.allProjectsHint'),
      onPick: picking(onSelectAll),
    };
    const latest = recent.slice(0, MAX_RECENT).map((project) => projectOption('recent', project));
    // Sections that don't apply are passed with no options, not left out. The count in the
    // projects heading is that of all listed projects, so it stays the same while the user types.
    return [
      { key: 'all', options: blank ? [all] : [] },
      { key: 'recent', heading: t('sidebar.projectMenuRecent'), options: blank ? latest : [] },
      {
        key: 'projects',
        heading: t('sidebar.projectMenuAllProjects', { count: projects.length }),
        options: matching,
      },
      { key: 'add', options: [add] },
    ];
  };

  // The initial active key has to be built like the option keys. For a selected '/b' it is
  // `project:/b`, the row in the full list and not its double among the recent ones; with all
  // projects or no selection it is 'all'.
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        id="project-menu"
        data-testid="project-menu"
        aria-label={t('sidebar.projectMenuAriaLabel')}
        side={side}
        align="start"
        sideOffset={8}
        className="w-[18rem]! p-0!"
      >
        <ProjectCombobox
          ariaLabel={t('sidebar.projectMenuAriaLabel')}
          placeholder={t('sidebar.projectMenuSearch')}
          emptyText={t('sidebar.projectMenuNoMatch')}
          sectionsFor={sectionsFor}
          initialActiveKey={selection?.kind === 'root' ? `project:${selection.root}` : 'all'}
        />
      </PopoverContent>
    </Popover>
  );
}

function Viewing() {
  const { t } = useI18n();
  return (
    <>
      {t('sidebar.projectMenuViewing')}
      <Icon name="check" className="size-3.5!" />
    </>
  );
}

/**
 * Exported so that the project picker's row for adding carries the same icon.
 */
export function AddMark() {
  return (
    <span className="inline-flex size-5 shrink-0 items-center justify-center text-muted-foreground">
      <Icon name="add" />
    </span>
  );
}
