// A window with a sidebar over a fake host, for tests of what the user sees and does in it.
import { render } from '@testing-library/react';
import { type FakeAnswers, installFakeHost } from '../../../../test/fake-host.ts';
import { type AppSettingsPatch, DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import type { SystemSettings } from '../../../shared/settings/system.ts';
import chatState from '../chat/state/chat-state.slot.ts';
import { requireQorApi } from '../qor-api.ts';
import overlay from '../shell/overlay/overlay.slot.ts';
import shell from '../shell/shell.slot.ts';
import { collectSlots, SlotListsContext } from '../shell/slot-lists.ts';
import { SlotViews } from '../shell/slot-views.tsx';
import { createWindowServices, WindowServicesContext } from '../shell/window-services.ts';
import type { SessionRow } from './sessions/sessions-list.ts';
import sidebarSlot from './sidebar.slot.ts';

export const HOME = '/home/qor/workspace';
export const ATLAS = '/work/atlas';
export const WEB = '/work/web';

/**
 * The name is the last part of the path, so ATLAS gives `atlas`. Only the first root, HOME, is the
 * default project.
 */
const roots = [HOME, ATLAS, WEB].map((projectRoot, index) => ({
  projectRoot,
  projectName: projectRoot.split('/').at(-1)!,
  isDefault: index === 0,
}));

export const session = (id: string, more: Partial<SessionRow> = {}): SessionRow => ({
  id,
  title: `Title of ${id}`,
  modifiedAt: new Date().toISOString(),
  sessionKind: 'main',
  family: 'main',
  projectRoot: ATLAS,
  ...more,
});

interface Given {
  rows?: SessionRow[];
  hiddenRoots?: Record<string, number>;
  system?: Partial<SystemSettings>;
  answers?: FakeAnswers;
  collapsed?: boolean;
}

/** Waits until projects, settings and conversations are there. */
export async function openSidebar(given: Given = {}) {
  const { rows = [], hiddenRoots = {}, system, answers, collapsed = false } = given;
  // Replaced as a whole by each update below. The given `system` is spread last, so a test can
  // override even the selection of ATLAS.
  let settings = {
    ...DEFAULT_SETTINGS,
    system: { ...DEFAULT_SETTINGS.system, projectSelection: { kind: 'root' as const, root: ATLAS }, ...system },
  };
  // Native menus are not drawn in the page; each request is recorded here, and its `requestId` is
  // what an answer has to carry.
  const menus: { kind: string; commands: string[]; requestId: string }[] = [];
  // A test's `answers` are spread last, so its handler replaces the default one for the same
  // channel.
  const host = installFakeHost({
    'qor:settings:get': () => settings,
    'qor:settings:update': (patch) => {
      // Only the `system` part of a patch is applied, one level deep: a nested object such as
      // `projectSelection` is replaced whole, not merged.
      settings = { ...settings, system: { ...settings.system, ...(patch as AppSettingsPatch).system } as never };
      return settings;
    },
    'qor:workspace:list-roots': () => ({ ok: true, roots }),
    'qor:chat:sessions': () => ({ sidebar: { rows, hiddenRoots } }),
    'qor:starred:list': () => [],
    'qor:plugins:cards': () => [],
    'qor:plugins:ui:list': () => [],
    'qor:ui:native-context-menu': (request) => {
      menus.push(request);
      return { ok: true };
    },
    ...answers,
  });
  const slots = collectSlots([chatState, shell, overlay, sidebarSlot]);
  // The fake host has to be installed before this, because creating the sidebar's services reads
  // `globalThis.qor`.
  const services = createWindowServices({ api: requireQorApi(), startSettings: settings }, slots.services);
  const form = { collapsed, overlay: false, onToggle: () => {}, onDone: () => {} };
  // Of the overlays only the project dialogs are drawn. The textarea gives tests something outside
  // the sidebar that can take the focus.
  const view = render(
    <SlotListsContext value={slots}>
      <WindowServicesContext value={services}>
        <SlotViews slots={slots.sidebarSections} props={form} />
        <SlotViews slots={slots.overlays.filter(({ key }) => key === 'project-dialogs')} props={{}} />
        <textarea aria-label="composer" />
      </WindowServicesContext>
    </SlotListsContext>,
  );
  // What to wait for depends on the form: the rail, the first given row, or the bare tree when
  // there are no rows. The first row must therefore be one that shows from the start, not a child
  // under a folded parent.
  await view.findByTestId(collapsed ? 'sidebar-rail' : rows[0] ? `sidebar-session-${rows[0].id}` : 'sidebar-tree');
  // Answers the newest menu, so one must have been requested before; with none this throws.
  const choose = (command: string) =>
    host.fire('qor:ui:native-context-action', { requestId: menus.at(-1)!.requestId, command });
  // `settings` is a function because updates replace the object; a plain value would stay as it
  // was at the start.
  return { ...host, services, menus, choose, settings: () => settings.system };
}
