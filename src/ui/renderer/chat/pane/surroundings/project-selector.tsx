/*
 * Lets the user pick the project for a conversation from a popover, or add a folder to the list.
 * Choosing a listed project and adding a new one end in the same select function, which closes the
 * popover and reports the root and name. Adding goes through a ProjectAdding object that may hold
 * a folder back with warnings; its snapshot decides whether the popover shows the add button or
 * the question to confirm or cancel.
 */
import { useState, useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../../../bridge/globals.ts';
import { isRecord } from '../../../../../shared/is-record.ts';
import { projectBasename, projectRootEquals } from '../../../../../shared/project-names.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import type { OpenProject } from '../../../sidebar/projects/open-projects.ts';
import { type AddFolderStatus, ProjectAdding } from '../../../sidebar/projects/project-adding.ts';
import type { ChatProject } from '../../state/chat-group-state.ts';

/**
 * Prefix of the test ids in this selector.
 */
const ID = 'composer-project-selector';

interface ProjectSelectorProps {
  activeProject: ChatProject;
  projects: readonly OpenProject[];
  onSelectProject: (project: { projectRoot: string; projectName: string }) => void;
  onRefreshProjects: () => Promise<unknown>;
  onProjectError: (operation: 'add', error: string, message?: string) => void;
}

/** Where a new conversation works. A folder that is not open yet can be opened from here. */
export function ProjectSelector(props: ProjectSelectorProps) {
  const { activeProject, projects, onSelectProject } = props;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  // The default project is left out of the list. While it is the active one, nothing is marked and
  // the trigger shows its placeholder.
  const listed = projects.filter(({ isDefault }) => !isDefault);
  // Roots are compared with projectRootEquals, not as plain strings. The result is an element of
  // listed, which is why the rows below can test project === active by identity.
  const active = listed.find(({ projectRoot }) => projectRootEquals(projectRoot, activeProject.projectRoot));
  // Only the two fields are passed on, so the caller does not receive the rest of an OpenProject.
  const select = ({ projectRoot, projectName }: { projectRoot: string; projectName: string }) => {
    setOpen(false);
    onSelectProject({ projectRoot, projectName });
  };
  // select replaces the caller's onSelectProject here, so that a folder just added closes the
  // popover too.
  const { adding, pending, isRunning, run } = useAdding({ ...props, onSelectProject: select });
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        data-testid={`${ID}-trigger`}
        data-selected={active !== undefined}
        aria-label={t('composerProjectSelector.triggerAriaLabel')}
        className="flex h-8 max-w-full items-center gap-1.5 self-start rounded-control px-2 text-ui text-muted-foreground hover:bg-accent/60"
      >
        <Icon name="folder" />
        <span className={cn('truncate', active && 'text-foreground')}>
          {active?.projectName ?? t('composerProjectSelector.selectProjectPlaceholder')}
        </span>
        <Icon name="chevronDown" className="size-3.5!" />
      </PopoverTrigger>
      <PopoverContent side="top" align="start" data-testid={`${ID}-menu`} className="flex max-h-80 flex-col p-1!">
        <h3 className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">
          {t('composerProjectSelector.projectsHeading')}
        </h3>
        <div className="min-h-0 overflow-y-auto">
          {listed.map((project) => (
            <button
              key={project.projectRoot}
              type="button"
              data-testid={`${ID}-item`}
              data-project-root={project.projectRoot}
              aria-current={project === active}
              title={project.projectRoot}
              onClick={() => select(project)}
              className={cn(
                'flex min-h-8 w-full items-center gap-2 rounded-control px-2 text-left hover:bg-accent',
                project === active && 'bg-accent',
              )}
            >
              <Icon name="folder" className="text-muted-foreground" />
              <span className="truncate">{project.projectName}</span>
            </button>
          ))}
        </div>
        {pending ? (
          <section
            data-testid={`${ID}-root-warning`}
            className="m-1 flex flex-col gap-2 rounded-control border border-warning/25 bg-warning/8 p-2"
          >
            <p className="font-medium">{t('composerProjectSelector.rootWarningTitle')}</p>
            <ul className="list-disc pl-4">
              {pending.warnings.map((warning) => (
                <li key={warning}>{warning}</li>
              ))}
            </ul>
            <span className="flex flex-wrap gap-2">
              <Button
                size="sm"
                variant="outline"
                data-testid={`${ID}-root-warning-cancel`}
                disabled={isRunning}
                onClick={adding.cancelPendingFolder}
              >
                {t('composerProjectSelector.cancelButton')}
              </Button>
              <Button
                size="sm"
                data-testid={`${ID}-root-warning-confirm`}
                disabled={isRunning}
                onClick={() => run(adding.confirmPendingFolder)}
              >
                {t('composerProjectSelector.rootWarningConfirm')}
              </Button>
            </span>
          </section>
        ) : (
          <button
            type="button"
            data-testid={`${ID}-add`}
            disabled={isRunning}
            onClick={() => run(adding.addFolder)}
            className="flex min-h-8 items-center gap-2 rounded-control px-2 text-left hover:bg-accent disabled:opacity-50"
          >
            <Icon name="add" className="text-muted-foreground" />
            {t('composerProjectSelector.addProject')}
          </button>
        )}
      </PopoverContent>
    </Popover>
  );
}

/**
 * Holds the state of adding a folder. The first pick and the confirmation after a warning both go
 * through run, so errors, refreshing and selecting are handled alike for the two.
 */
function useAdding({ onSelectProject, onRefreshProjects, onProjectError }: ProjectSelectorProps) {
  // The initializer runs once per mount, so pending warnings survive renders and closing the
  // popover, as long as the selector itself stays mounted.
  const [adding] = useState(() => {
    const { workspace } = (globalThis as unknown as { qor: Pick<QorNamespace, 'workspace'> }).qor;
    return new ProjectAdding(workspace.pickRoot); // its own, or the warning would show elsewhere in the window too
  });
  // subscribe and getSnapshot are handed over without their object, as are the add, confirm and
  // cancel methods above, so they must work without a receiver.
  const pending = useSyncExternalStore(adding.subscribe, adding.getSnapshot);
  const [isRunning, setIsRunning] = useState(false);
  const run = async (pick: () => Promise<AddFolderStatus>) => {
    setIsRunning(true);
    try {
      const picked = await pick();
      // A failure without a code of its own is reported as 'add-failed'.
      if (picked.status === 'failed') onProjectError('add', picked.error ?? 'add-failed', picked.message);
      // Every status but 'added' stops here with nothing selected; the finally block still enables
      // the buttons again.
      if (picked.status !== 'added') return;
      // The refresh is awaited first, so the caller can have the new project in its list before it
      // is selected. If the refresh rejects, the catch reports it and nothing is selected.
      await onRefreshProjects();
      // added can be a record with a projectRoot or the root itself; anything that does not yield
      // a string selects nothing.
      const projectRoot = isRecord(picked.added) ? picked.added.projectRoot : picked.added;
      if (typeof projectRoot === 'string')
        onSelectProject({ projectRoot, projectName: projectBasename(projectRoot) || projectRoot });
    } catch (error) {
      // Only an Error has a message worth passing on; other thrown values are reported by the code
      // alone.
      onProjectError('add', 'add-failed', error instanceof Error ? error.message : undefined);
    } finally {
      setIsRunning(false);
    }
  };
  // Click handlers get no promise to wait for: the outcome reaches them through isRunning, pending
  // and the callbacks.
  return { adding, pending, isRunning, run: (pick: () => Promise<AddFolderStatus>) => void run(pick) };
}
