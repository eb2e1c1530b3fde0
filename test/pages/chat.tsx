// The main window over a fake host that keeps a few conversations and answers each message.
import { createRoot } from 'react-dom/client';
import '../../src/ui/renderer/theme/theme.css';
import type { TranscriptDisplayMessage } from '../../src/contract/types/chat.ts';
import { DEFAULT_SETTINGS } from '../../src/shared/app-settings.ts';
import { installModelCatalog, type ModelCatalog } from '../../src/shared/models/catalog.ts';
import { requireQorApi } from '../../src/ui/renderer/qor-api.ts';
import { foundSlots } from '../../src/ui/renderer/shell/found-slots.ts';
import { MainWindowRoot } from '../../src/ui/renderer/shell/main-window-root.tsx';
import { SlotListsContext } from '../../src/ui/renderer/shell/slot-lists.ts';
import { createWindowServices, WindowServicesContext } from '../../src/ui/renderer/shell/window-services.ts';
import { type FakeAnswers, installFakeHost } from '../fake-host.ts';

const said = (role: 'user' | 'assistant', content: string, index: number) =>
  ({ role, content, index, messageId: `${role}-${index}`, createdAt: 1 }) as unknown as TranscriptDisplayMessage;
/**
 * The keys are the session ids that `page.loaded` and the history channels use.
 */
const conversations = new Map([
  ['s1', [said('user', 'Why does the lock time out?', 0), said('assistant', 'Two panes wait for one another.', 1)]],
  ['s2', [said('user', 'Rename the settings keys', 0), said('assistant', 'All twelve have their new names.', 1)]],
]);
/**
 * `Object.assign` returns `globalThis` itself, so scripts run in the browser page can read and
 * change these fields, and the handlers below see the change at once.
 */
const page = Object.assign(globalThis, {
  loaded: 's1',
  /** Channels that fail as if the main process could not read its files. */
  broken: new Set<string>(),
  /** The messages, with the conversation that each went to. */
  received: [] as string[],
  /** Ends the answer to a message that says "wait". */
  finish: () => {},
});
/**
 * The names are the short ones passed by the handlers, such as `history`, and not the full channel
 * names.
 */
const check = (name: string) => {
  if (page.broken.has(name)) throw new Error(`EIO ${name}`);
};
/**
 * An unknown id gives a conversation without messages. Sent messages are not added to the map, so
 * a history read again holds only the first two.
 */
const stored = (sessionId: string) => ({
  sessionId,
  sessionKind: 'main',
  sessionTitle: `Conversation ${sessionId}`,
  restoredSubAgents: [],
  messages: conversations.get(sessionId) ?? [],
});

/** Parts of the host that have nothing to say here. */
const quiet: FakeAnswers = {
  'qor:host:plugin-theme-notify': () => ({ ok: true }),
  'qor:chat:sessions': () => ({ sidebar: { rows: [], hiddenRoots: {}, hasArchived: false, visibleSurfaceIds: [] } }),
  'qor:chat:get-turn-review': () => ({ ok: false, error: 'turn-review-unavailable' }),
  'qor:ask-user-question:pending': () => [],
  'qor:settings:has-api-key': () => true,
  'qor:starred:list': () => [],
};

let streamId = 0;
/**
 * The host is installed before `requireQorApi` is called further down.
 */
const { fire } = installFakeHost({
  ...quiet,
  'qor:settings:update': () => DEFAULT_SETTINGS,
  'qor:chat:get-history': () => {
    check('history');
    return stored(page.loaded);
  },
  'qor:chat:session-history': (sessionId) => {
    check('session-history');
    return { ok: true, preambleChars: 0, ...stored(sessionId) };
  },
  'qor:chat:session-resume': (sessionId) => {
    // Later sends and `get-history` go by this id, so a resume moves them to the other
    // conversation.
    page.loaded = sessionId;
    return { ok: true };
  },
  'qor:chat:abort': () => {
    // This only lets the waiting answer go on; its own handler then sends `done`.
    page.finish();
    return {};
  },
  'qor:chat:send': async ({ input, sendRequestId, interrupt }) => {
    // The interrupted answer resumes only after this handler gives up control, so its `done`
    // follows the first frames of the new answer. Each call keeps its own `id`, which tells the
    // two streams apart.
    if (interrupt) page.finish();
    const id = ++streamId;
    const tell = (frame: object) => fire('qor:chat:stream', { ...frame, chatGroupId: 'main', streamId: id } as never);
    page.received.push(`${page.loaded}: ${input}`);
    const origin = 'user-keyboard';
    tell({ type: 'user_message', text: input, messageId: `m${id}`, sessionId: page.loaded, sendRequestId, origin });
    tell({ type: 'text_delta', text: `You said: ${input}` });
    // `finish` now resolves this promise, so the answer stays open after its text until an abort,
    // an interrupting message or a script in the page calls it.
    if (input.includes('wait')) await new Promise<void>((resolve) => (page.finish = resolve));
    tell({ type: 'done' });
    return { ok: true };
  },
});

installModelCatalog({ schemaVersion: 1, providers: {} } as unknown as ModelCatalog);
const services = createWindowServices({ api: requireQorApi(), startSettings: DEFAULT_SETTINGS }, foundSlots.services);
// Puts the services on the global object too, within reach of scripts run in the page.
Object.assign(page, { services });
createRoot(document.querySelector('#root')!).render(
  <SlotListsContext value={foundSlots}>
    <WindowServicesContext value={services}>
      <MainWindowRoot />
    </WindowServicesContext>
  </SlotListsContext>,
);
