/*
 * Lays out the sidebar's entries for views: the project home, the groups, the plugins and, as a
 * component of its own, the settings. Which built-in views appear depends on the mainViews slots
 * of the window. A group becomes a menu only if at least two of its views are available. The
 * current place marks the active entry, and the session list and states decide whether the
 * automation group shows its dot. Inside a menu, a choice closes the menu and then calls onDone.
 */
import { type BuiltinViewKey, parseViewKey } from '../../../../shared/view-key.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Icon, type IconName } from '../../kit/icon.tsx';
import { useSlots } from '../../shell/slot-lists.ts';
import { VIEW_LABELS } from '../places/view-labels.ts';
import { useSessionsList } from '../sessions/sessions-list.ts';
import { useCurrentPlace } from '../tree/use-current-place.ts';
import { useSessionStates } from '../tree/use-session-states.ts';
import { SidebarGroupButton } from './group-button.tsx';
import { PluginRows, usePluginRows } from './plugin-rows.tsx';
import { SidebarViewButton } from './view-button.tsx';
import { useViewHandlers } from './view-handlers.ts';

interface ViewGroup {
  group: string;
  /**
   * A translation key, which is passed to t when the group is drawn.
   */
  label: string;
  icon: IconName;
  views: readonly BuiltinViewKey[];
}

/**
 * The order here is the order on screen, both of the groups and of the views in their menus.
 * ViewButtons compares the group name automation when it sets the dot, so renaming it there means
 * renaming it here.
 */
const GROUPS: readonly ViewGroup[] = [
  { group: 'automation', label: 'sidebar.group.automation', icon: 'clock', views: ['routines', 'work-board'] },
  { group: 'library', label: 'sidebar.group.library', icon: 'layers', views: ['memory', 'starred', 'insights'] },
];

interface ViewButtonsProps {
  collapsed: boolean;
  /** The user has chosen. */
  onDone: () => void;
}

/** The views that this window has. */
function useAvailableViews(): (viewKey: BuiltinViewKey) => boolean {
  // A view is available if a slot in the list carries its key.
  const slots = useSlots('mainViews');
  return (viewKey) => slots.some(({ key }) => key === viewKey);
}

// The ways to the views that belong to no conversation.
export function ViewButtons({ collapsed, onDone }: ViewButtonsProps) {
  const { t } = useI18n();
  const { view: active } = useCurrentPlace();
  const isAvailable = useAvailableViews();
  const plugins = usePluginRows();
  const needsUser = useWaitingRuns();
  return (
    <>
      {isAvailable('project-home') && <BuiltinView viewKey="project-home" {...{ active, collapsed, onDone }} />}
      {GROUPS.map(({ group, label, icon, views }) => {
        const available = views.filter(isAvailable);
        // With only routines available, automation turns into a plain button for that view. With
        // neither of its views it yields an empty list and nothing is drawn.
        if (available.length < 2) {
          return available.map((viewKey) => <BuiltinView key={viewKey} {...{ viewKey, active, collapsed, onDone }} />);
        }
        return (
          <SidebarGroupButton
            key={group}
            group={group}
            label={t(label)}
            icon={icon}
            containsActive={available.some((viewKey) => viewKey === active)}
            attention={group === 'automation' && needsUser}
            collapsed={collapsed}
          >
            {(close) =>
              available.map((viewKey) => (
                <BuiltinView key={viewKey} {...{ viewKey, active }} inMenu onDone={() => (close(), onDone())} />
              ))
            }
          </SidebarGroupButton>
        );
      })}
      {!plugins.isEmpty && (
        <SidebarGroupButton
          group="plugins"
          label={t('sidebar.pluginsLabel')}
          icon="plugin"
          containsActive={parseViewKey(active)?.kind === 'plugin'}
          attention={false}
          collapsed={collapsed}
        >
          {(close) => <PluginRows activeView={active} close={() => (close(), onDone())} />}
        </SidebarGroupButton>
      )}
    </>
  );
}

export function SettingsButton({ collapsed, onDone }: ViewButtonsProps) {
  const { view: active } = useCurrentPlace();
  const isAvailable = useAvailableViews();
  // If the window has no settings view the result is false, which React draws as nothing.
  return isAvailable('settings') && <BuiltinView viewKey="settings" {...{ active, collapsed, onDone }} />;
}

/**
 * Partial because the rows in a menu pass no collapsed value; it then counts as false, and they
 * are drawn with their label.
 */
interface BuiltinViewProps extends Partial<ViewButtonsProps> {
  viewKey: BuiltinViewKey;
  active: string;
  inMenu?: boolean;
}

/**
 * The label and icon come from VIEW_LABELS, so a view looks the same alone and in a menu. inMenu
 * adds the role that the keyboard handling of the menu relies on.
 */
function BuiltinView({ viewKey, active, collapsed = false, inMenu = false, onDone }: BuiltinViewProps) {
  const { t } = useI18n();
  const handlersFor = useViewHandlers();
  const { label, icon } = VIEW_LABELS[viewKey];
  return (
    <SidebarViewButton
      viewKey={viewKey}
      label={t(label)}
      icon={<Icon name={icon} />}
      active={viewKey === active}
      collapsed={collapsed}
      testId={`sidebar-view-${viewKey}`}
      tourAnchor={viewKey === 'settings' ? 'settings-entry' : undefined}
      {...(inMenu && { role: 'menuitem', tone: 'menu' })}
      {...handlersFor(viewKey, { after: onDone })}
    />
  );
}

/** Runs that nobody is looking at may wait for an answer. */
function useWaitingRuns(): boolean {
  // Rows of other families are ignored, even when they wait. One routine or work-board row with a
  // count of 1 is enough for true.
  const { sessions } = useSessionsList();
  const { waitingFor } = useSessionStates();
  return sessions.some((row) => (row.family === 'routine' || row.family === 'work-board') && waitingFor(row) > 0);
}
