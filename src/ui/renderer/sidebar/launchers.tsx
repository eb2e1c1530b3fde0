/*
 * Draws the sidebar buttons that start a chat, a folder view, a web page or a terminal.
 * useLaunchTarget works out once whether a click can open in a known project, has to ask for one,
 * retries the loading or must wait, and all buttons share that answer. The click or the project
 * picker then hands a project to useLaunch, which passes it to the service for that kind.
 * Launchers remembers which button has its picker open, so there is at most one.
 */
import { useState } from 'react';
import { RAIL_CONTROL_SIZE_CLASS } from '../../../shared/shell-geometry.ts';
import { useI18n } from '../i18n-provider.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon, type IconName } from '../kit/icon.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { useOptionalPages } from '../side-panel/tabs/use-optional-pages.ts';
import { type OpenProject, useOpenProjects } from './projects/open-projects.ts';
import { type ProjectModel, useProjectModel } from './projects/project-model.ts';
import { ProjectPicker } from './projects/project-picker.tsx';
import { useProjectSelection } from './projects/project-selection.ts';

/**
 * The buttons appear in this order, and LaunchKind is derived from the kinds.
 */
const LAUNCHERS = [
  { kind: 'chat', label: 'mainToolbar.newChat', icon: 'newChat' },
  { kind: 'folder', label: 'folderView.newFolderView', icon: 'folder' },
  { kind: 'web', label: 'sidebar.newWeb', icon: 'globe' },
  { kind: 'terminal', label: 'sidebar.newTerminal', icon: 'terminal' },
] as const satisfies readonly { kind: string; label: string; icon: IconName }[];

type LaunchKind = (typeof LAUNCHERS)[number]['kind'];

/** Where something new opens: in a project, in one that the user still has to name, or nowhere. */
type LaunchTarget =
  | { state: 'project'; project: OpenProject }
  | { state: 'choose' }
  | { state: 'unavailable'; retry: () => void }
  | { state: 'loading' };

/**
 * The checks go from strong to weak: a failed load wins over any project, then comes the selected
 * project, then the only one that is open.
 */
function useLaunchTarget(): LaunchTarget {
  const { state, projects } = useOpenProjects();
  const { selectedProject, selection } = useProjectSelection();
  const { refresh } = useWindowService('projects');
  if (state === 'unavailable') return { state, retry: () => void refresh() };
  // With one open project there is nothing to choose, so it is taken even if none is selected;
  // with two or more this is undefined.
  const only = projects.length === 1 ? projects[0] : undefined;
  const project = selectedProject ?? only;
  if (project) return { state: 'project', project };
  // No project was found. A selection that names none means the user has to pick; no selection at
  // all means that it is not known yet.
  return { state: selection ? 'choose' : 'loading' };
}

function useLaunch(onDone: () => void): (kind: LaunchKind, project: OpenProject) => void {
  const conversations = useWindowService('conversationActions');
  const surfaces = useWindowService('surfaceCommands');
  return (kind, { projectRoot, projectName }) => {
    // A web page is 'web' here but 'browser' to the surface commands; 'folder' and 'terminal' go
    // through unchanged.
    if (kind === 'chat') void conversations.newChat({ projectRoot, projectName });
    else surfaces.launch(kind === 'web' ? 'browser' : kind, projectRoot);
    // Runs at once, without waiting for the new chat.
    onDone();
  };
}

// The ways to something new: a chat, a folder, a terminal, and a web page in a window that can show one.
export function Launchers({ collapsed, onDone }: { collapsed: boolean; onDone: () => void }) {
  const target = useLaunchTarget();
  const model = useProjectModel();
  const launch = useLaunch(onDone);
  const [choosing, setChoosing] = useState<LaunchKind>();
  const showsPages = useOptionalPages() !== undefined;
  // Collapsed, each button has the rail form and the caller gets them without a wrapper. Otherwise
  // the chat is a wide row with its name, and the others are icons beside it.
  const buttons = LAUNCHERS.filter(({ kind }) => kind !== 'web' || showsPages).map((launcher) => (
    <Launcher
      key={launcher.kind}
      {...launcher}
      form={collapsed ? 'rail' : launcher.kind === 'chat' ? 'row' : 'icon'}
      target={target}
      model={model}
      choosing={choosing === launcher.kind}
      onChoosing={(open) => setChoosing(open ? launcher.kind : undefined)}
      onLaunch={(project) => launch(launcher.kind, project)}
    />
  ));
  return collapsed ? buttons : <div className="flex items-center">{buttons}</div>;
}

interface LauncherProps {
  kind: LaunchKind;
  label: string;
  icon: IconName;
  form: 'rail' | 'row' | 'icon';
  target: LaunchTarget;
  model: ProjectModel;
  choosing: boolean;
  onChoosing: (open: boolean) => void;
  onLaunch: (project: OpenProject) => void;
}

const forms = {
  rail: `${RAIL_CONTROL_SIZE_CLASS} justify-center`,
  row: 'h-8 min-w-0 flex-1 gap-2 px-2 text-left',
  icon: 'size-8 justify-center',
} as const;

function Launcher({ kind, label, icon, form, target, model, choosing, onChoosing, onLaunch }: LauncherProps) {
  const { t } = useI18n();
  const name = t(label);
  const description = descriptionOf(target, name, model, t);
  // Does nothing while loading, when the button is disabled too. It is not attached in the
  // 'choose' state, where a click belongs to the picker around the button.
  const start = () => {
    if (target.state === 'project') onLaunch(target.project);
    if (target.state === 'unavailable') target.retry();
  };
  const button = (
    <button
      type="button"
      aria-label={description}
      title={description}
      disabled={target.state === 'loading'}
      data-testid={`sidebar-launch-${kind}`}
      {...(target.state !== 'choose' && { onClick: start })}
      className={cn(
        'focus-inside flex shrink-0 items-center rounded-control text-ui text-muted-foreground disabled:opacity-50',
        'enabled:hover:bg-accent/60 enabled:hover:text-foreground aria-expanded:bg-accent',
        forms[form],
      )}
    >
      <span className="relative inline-flex">
        <Icon name={icon} />
        {form === 'rail' && kind !== 'chat' && target.state !== 'choose' && (
          <Icon name="add" className="absolute -right-1.5 -bottom-1 size-2.5!" strokeWidth={3} />
        )}
      </span>
      {form === 'row' && <span className="truncate">{name}</span>}
    </button>
  );
  // In the other states the project is known or cannot be picked, so the button stands without a
  // picker. Here the picked project goes straight to onLaunch.
  if (target.state !== 'choose') return button;
  return (
    <ProjectPicker model={model} label={name} open={choosing} onOpenChange={onChoosing} onPick={onLaunch}>
      {button}
    </ProjectPicker>
  );
}

/**
 * Gives the text for both the tooltip and the accessible name, which matters most for the forms
 * without a visible name. Each state returns from its own case, so a state added to LaunchTarget
 * needs one here.
 */
function descriptionOf(
  target: LaunchTarget,
  label: string,
  { projectName }: ProjectModel,
  t: (key: string, vars: Record<string, string>) => string,
): string {
  switch (target.state) {
    case 'project':
      return t('sidebar.railOpensIn', { label, project: projectName(target.project) });
    case 'choose':
      return t('sidebar.railChooseProject', { label });
    case 'unavailable':
      return t('sidebar.railProjectsUnavailable', { label });
    case 'loading':
      return label;
  }
}
