/*
 * Draws the home of one project, or of all when none is given: a title, links to the views this
 * window has, the open surfaces and an optional block of approvals. Surfaces are matched to
 * projects by root, and projects without any are left out. The component holds no state of its
 * own; names, surfaces and actions come in as props.
 */
import type { ReactNode } from 'react';
import { projectRootEquals } from '../../../shared/project-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon, type IconName } from '../kit/icon.tsx';
import type { OpenProject } from '../sidebar/projects/open-projects.ts';

/**
 * An open surface made ready for display; the label is shown as it is, and tabId goes back through
 * onOpenSurface.
 */
export interface HomeSurface {
  tabId: string;
  label: string;
  projectRoot: string;
  icon: IconName;
}

/**
 * These names do three jobs: they are passed to hasView and onOpenView and form the test ids of
 * the buttons.
 */
type LinkedView = 'work-board' | 'memory';

export interface ProjectHomeProps {
  /** Without one it is the home of all projects. */
  project?: OpenProject | undefined;
  /**
   * Used for the groups only when no single project is given, and for the number shown beneath the
   * title.
   */
  projects: readonly OpenProject[];
  projectName: (project: OpenProject) => string;
  surfaces: readonly HomeSurface[];
  onOpenSurface: (tabId: string) => void;
  onOpenView: (view: LinkedView) => void;
  /** Whether this window has the view. */
  hasView: (view: LinkedView) => boolean;
  /**
   * When this is missing its whole section is left out, so no empty labelled region remains.
   */
  workApprovals?: ReactNode;
}

/**
 * The buttons appear in this order, less those that hasView turns down.
 */
const LINKS: readonly { view: LinkedView; label: string; icon: IconName }[] = [
  { view: 'work-board', label: 'mainToolbar.workBoard', icon: 'tasks' },
  { view: 'memory', label: 'mainToolbar.memory', icon: 'layers' },
];

// Where a project begins: what is open of it, and where its work and its memory are.
export function ProjectHome(props: ProjectHomeProps) {
  const { project, projects, projectName, surfaces, onOpenSurface, onOpenView, hasView, workApprovals } = props;
  const { t } = useI18n();
  // Compares through projectRootEquals rather than as plain strings, so that /work/b/ is found for
  // the project at /work/b.
  const surfacesOf = ({ projectRoot }: OpenProject) =>
    surfaces.filter((surface) => projectRootEquals(surface.projectRoot, projectRoot));
  // One project is treated as a list of one, so both homes share the same path. With projects a, b
  // and c and a single surface in b, only the group of b is left.
  const groups = (project ? [project] : projects)
    .map((owner) => ({ owner, open: surfacesOf(owner) }))
    .filter(({ open }) => open.length > 0);
  // Counts the surfaces that found a group, not all that were passed in: one whose root fits none
  // of the shown projects is neither listed nor counted. Zero brings up the text that nothing is
  // open.
  const count = groups.reduce((sum, { open }) => sum + open.length, 0);
  // The name comes from the projectName function, which may differ from the projectName field of
  // the project.
  const title = project ? projectName(project) : t('sidebar.allProjects');
  return (
    <div data-testid="project-home" className="size-full overflow-y-auto">
      <div className="mx-auto flex max-w-[48rem] flex-col gap-6 px-4 py-8">
        <header>
          <h1 data-testid="project-home-title" title={title} className="truncate text-title font-semibold">
            {title}
          </h1>
          <p data-testid="project-home-path" className="truncate text-ui text-muted-foreground" data-selectable="">
            {project?.projectRoot ?? t('projectHome.allProjectsCount', { count: projects.length })}
          </p>
        </header>

        <nav aria-label={t('projectHome.linksLabel')} className="flex flex-wrap gap-2">
          {LINKS.filter(({ view }) => hasView(view)).map(({ view, label, icon }) => (
            <Button
              key={view}
              variant="outline"
              size="sm"
              data-testid={`project-home-open-${view}`}
              onClick={() => onOpenView(view)}
            >
              <Icon name={icon} />
              {t(label)}
            </Button>
          ))}
        </nav>

        <section data-testid="project-home-surfaces">
          <h2 className="pb-1 text-meta font-medium text-muted-foreground">
            {t('projectHome.openSurfaces', { count })}
          </h2>
          {count === 0 && (
            <p className="text-ui text-muted-foreground">
              {t(project ? 'projectHome.noOpenSurfaces' : 'projectHome.noOpenSurfacesAll')}
            </p>
          )}
          {groups.map(({ owner, open }) => (
            <div key={owner.projectRoot}>
              {!project && <h3 className="pt-2 pb-1 text-ui font-medium">{projectName(owner)}</h3>}
              <ul className="-mx-2">
                {open.map(({ tabId, label, icon }) => (
                  <li key={tabId}>
                    <button
                      type="button"
                      data-testid={`project-home-surface-${tabId}`}
                      title={label}
                      onClick={() => onOpenSurface(tabId)}
                      className="focus-inside flex h-8 w-full items-center gap-2 rounded-control px-2 text-left text-ui hover:bg-accent/60 active:bg-accent"
                    >
                      <Icon name={icon} className="text-muted-foreground" />
                      <span className="truncate">{label}</span>
                    </button>
                  </li>
                ))}
              </ul>
            </div>
          ))}
        </section>

        {workApprovals && (
          <section aria-label={t('projectHome.workApprovalsLabel')} data-testid="project-home-work-approvals">
            {workApprovals}
          </section>
        )}
      </div>
    </div>
  );
}
