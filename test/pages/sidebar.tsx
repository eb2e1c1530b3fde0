// The window with two projects and a thousand conversations in each, over the fake host.
import { createRoot } from 'react-dom/client';
import '../../src/ui/renderer/theme/theme.css';
import { DEFAULT_SETTINGS } from '../../src/shared/app-settings.ts';
import chatState from '../../src/ui/renderer/chat/state/chat-state.slot.ts';
import { requireQorApi } from '../../src/ui/renderer/qor-api.ts';
import { MainWindowRoot } from '../../src/ui/renderer/shell/main-window-root.tsx';
import overlay from '../../src/ui/renderer/shell/overlay/overlay.slot.ts';
import shell from '../../src/ui/renderer/shell/shell.slot.ts';
import { collectSlots, SlotListsContext } from '../../src/ui/renderer/shell/slot-lists.ts';
import { createWindowServices, WindowServicesContext } from '../../src/ui/renderer/shell/window-services.ts';
import sidebar from '../../src/ui/renderer/sidebar/sidebar.slot.ts';
import theme from '../../src/ui/renderer/theme/theme.slot.ts';
import { installFakeHost } from '../fake-host.ts';

/**
 * The order matters: the first root is reported as the default below, and rows are dealt out by
 * position.
 */
const roots = ['/work/atlas', '/work/web'];
/**
 * Read once, so that the rows lie exactly one hour apart.
 */
const now = Date.now();
/**
 * Even rows go to the first root and odd ones to the second, 1,000 each. `switchProjects` relies
 * on this: it waits for `s0` to know that atlas is shown and for `s1` to know that web is. Times
 * run backwards from now, so `s0` is the newest, `s24` is a day old and `s1999` about 83 days.
 */
const rows = Array.from({ length: 2000 }, (_, index) => ({
  id: `s${index}`,
  title: `Conversation ${index}`,
  modifiedAt: new Date(now - index * 3_600_000).toISOString(),
  sessionKind: 'main',
  family: 'main',
  projectRoot: roots[index % 2],
  preview: 'What was said last in it, in a line or two.',
}));

// All rows come in one answer with no root hidden, so the sidebar has both projects' conversations
// from the start.
installFakeHost({
  'qor:host:plugin-theme-notify': () => ({ ok: true }),
  'qor:settings:update': () => DEFAULT_SETTINGS,
  'qor:starred:list': () => [],
  'qor:chat:sessions': () => ({ sidebar: { rows, hiddenRoots: {} } }),
  'qor:workspace:list-roots': () => ({
    ok: true,
    roots: roots.map((projectRoot, index) => ({ projectRoot, projectName: projectRoot, isDefault: index === 0 })),
  }),
});

const slots = collectSlots([chatState, shell, overlay, theme, sidebar]);
const services = createWindowServices({ api: requireQorApi(), startSettings: DEFAULT_SETTINGS }, slots.services);
// `switchProjects` runs a script in this page that calls `services.projectCommands.selectRoot`, so
// the name of this global must stay as it is.
Object.assign(globalThis, { services });
createRoot(document.getElementById('root')!).render(
  <SlotListsContext value={slots}>
    <WindowServicesContext value={services}>
      <MainWindowRoot />
    </WindowServicesContext>
  </SlotListsContext>,
);
