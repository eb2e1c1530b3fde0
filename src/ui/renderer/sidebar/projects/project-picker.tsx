/*
 * Shows a popover that asks for a project and hands the chosen one to the caller, without changing
 * the selection itself. Options come from the shared model and are filtered by the same search as
 * the project menu. The caller holds the open state and decides what a pick does; only the row for
 * adding goes to the model's own action.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../i18n-provider.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.tsx';
import { DefaultBadge } from './default-badge.tsx';
import type { OpenProject } from './open-projects.ts';
import { ProjectAvatar } from './project-avatar.tsx';
import { type ComboboxSection, ProjectCombobox } from './project-combobox.tsx';
import { AddMark } from './project-menu.tsx';
import { matchingProjects, type ProjectModel } from './project-model.ts';
import { projectSlug } from './project-slug.ts';

interface ProjectPickerProps {
  model: ProjectModel;
  /** What is about to be opened. */
  label: string;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Called after the picker has asked to close. It isn't called for the row that adds a project.
   */
  onPick: (project: OpenProject) => void;
  /** The launcher that asks. */
  children: ReactNode;
}

// Asks in which project something should open.
export function ProjectPicker({ model, label, open, onOpenChange, onPick, children }: ProjectPickerProps) {
  const { t } = useI18n();
  const title = t('sidebar.projectPickerTitle', { label });
  // The most recent open project, or else the default one. With neither, no initial key is passed
  // on.
  const likely = model.recent[0] ?? model.projects.find(({ isDefault }) => isDefault);

  // Keys are bare roots here, since a project appears in one section only. That lets the initial
  // active key below be the root itself; a prefix added to one would have to be added to the
  // other.
  const sectionsFor = (query: string): ComboboxSection[] => [
    {
      key: 'projects',
      options: matchingProjects(model, query).map((project) => ({
        key: project.projectRoot,
        testId: `project-picker-project-${projectSlug(project.projectRoot)}`,
        label: model.projectName(project),
        icon: <ProjectAvatar project={project} name={model.projectName(project)} />,
        detail: project.isDefault && <DefaultBadge />,
        // Asks to close before handing over the project, so whatever onPick opens comes after the
        // request to close.
        onPick: () => {
          onOpenChange(false);
          onPick(project);
        },
      })),
    },
    {
      key: 'add',
      options: [
        {
          key: 'add',
          testId: 'project-picker-add',
          label: t('sidebar.projectMenuAddProject'),
          icon: <AddMark />,
          // Adding ends the question: the new project isn't passed to onPick, so the thing named
          // by the label isn't opened in it from here.
          onPick: () => {
            onOpenChange(false);
            model.onAddProject();
          },
        },
      ],
    },
  ];

  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{children}</PopoverTrigger>
      <PopoverContent
        data-testid="project-picker"
        aria-label={title}
        side="right"
        align="start"
        sideOffset={8}
        className="w-[18rem]! p-0!"
      >
        <p className="px-3 pt-3 pb-1 font-medium">{title}</p>
        <ProjectCombobox
          ariaLabel={title}
          placeholder={t('sidebar.projectMenuSearch')}
          emptyText={t('sidebar.projectMenuNoMatch')}
          sectionsFor={sectionsFor}
          initialActiveKey={likely?.projectRoot}
        />
      </PopoverContent>
    </Popover>
  );
}
