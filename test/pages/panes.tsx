// The frame of the main window over the fake host, with a chat that counts how often it is drawn.
import { useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { DEFAULT_SETTINGS } from '../../src/shared/app-settings.ts';
import '../../src/ui/renderer/theme/theme.css';
import chatState from '../../src/ui/renderer/chat/state/chat-state.slot.ts';
import { requireQorApi } from '../../src/ui/renderer/qor-api.ts';
import shell from '../../src/ui/renderer/shell/shell.slot.ts';
import overlay from '../../src/ui/renderer/shell/overlay/overlay.slot.ts';
import { MainWindowRoot } from '../../src/ui/renderer/shell/main-window-root.tsx';
import { collectSlots, SlotListsContext } from '../../src/ui/renderer/shell/slot-lists.ts';
import type { ChatPaneProps } from '../../src/ui/renderer/shell/slots.ts';
import { createWindowServices, WindowServicesContext } from '../../src/ui/renderer/shell/window-services.ts';
import theme from '../../src/ui/renderer/theme/theme.slot.ts';
import { installFakeHost } from '../fake-host.ts';

/**
 * Globals for the test: `draws` is one counter shared by all panes, while `saved` and `released`
 * keep the arguments of the host calls in order.
 */
const page = Object.assign(globalThis, { draws: 0, saved: [] as unknown[], released: [] as unknown[] });

installFakeHost({
  'qor:host:plugin-theme-notify': () => ({ ok: true }),
  'qor:chat:group-release': (group) => {
    page.released.push(group);
    return { ok: true };
  },
  'qor:settings:update': (patch) => {
    // The patch is only recorded. The answer is the default settings whatever was saved, so a test
    // checks `saved` and not the settings that come back.
    page.saved.push(patch);
    return DEFAULT_SETTINGS;
  },
});

/**
 * The pane does not place its own content: it hands title, session and content to the frame
 * through `children`. All three come from the group id, so a test can find a pane's textarea by
 * that id as its label.
 */
function Chat({ chatGroupId, children }: ChatPaneProps) {
  // With no dependency list the effect runs after each committed draw of a pane. Two panes that
  // mount and draw once add 2.
  useEffect(() => {
    page.draws += 1;
  });
  // The textarea is uncontrolled: typed text lives in the DOM, survives a redraw and is lost when
  // the pane is mounted anew.
  const content = <textarea className="size-full" aria-label={chatGroupId} />;
  return children({ title: chatGroupId, currentSessionId: chatGroupId, content });
}

/**
 * The last entry is a slot written in place. It gives the frame the counting chat and a sidebar
 * that is just the word "rail" or "tree", by its collapsed state.
 */
const slots = collectSlots([
  chatState,
  shell,
  overlay,
  theme,
  {
    chatPane: [{ key: 'chat', order: 1, view: Chat }],
    sidebarSections: [{ key: 'sidebar', order: 1, view: ({ collapsed }) => (collapsed ? 'rail' : 'tree') }],
  },
]);
const services = createWindowServices({ api: requireQorApi(), startSettings: DEFAULT_SETTINGS }, slots.services);
createRoot(document.getElementById('root')!).render(
  <SlotListsContext value={slots}>
    <WindowServicesContext value={services}>
      <MainWindowRoot />
    </WindowServicesContext>
  </SlotListsContext>,
);
