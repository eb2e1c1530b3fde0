/*
 * Builds a chat host for tests, with session stores in a temporary home and a scripted server in
 * the place of the model. `startChatDomain` lets the chat and side-chat handlers register into a
 * map, and the functions it returns call them from there as a page would: from the first window,
 * from another one or from a foreign address. What the handlers send to a window lands in the
 * frames of its `TestWindow`, where a test can look for it or wait. Importing the module already
 * sets the model catalog and the log target.
 */
import type { TestContext } from 'node:test';
import type { Script } from '../../../../test/model-server/model-server.ts';
import { startModelServer } from '../../../../test/model-server/model-server.ts';
import { APP_PAGE_PATHS } from '../../../contract/app-pages.ts';
import type { RequestChannel } from '../../../contract/channel-map.ts';
import { TypedEvents } from '../../../desktop/typed-events.ts';
import type { AppWindow, ContentsEvents } from '../../../desktop/types.ts';
import { installModelCatalog, type ModelCatalog } from '../../../shared/models/catalog.ts';
import type { SessionStoreName } from '../../../shared/session-rows.ts';
import type { BootstrapContext, ServiceMap } from '../../composition/service-map.ts';
import { settingsFor } from '../../conversation/conversation.fixture.ts';
import { buildConversations } from '../../conversation-factories/conversation-stage.ts';
import { temporaryHome } from '../../home/temporary-home.fixture.ts';
import { attachLogTarget } from '../../logging/logger.ts';
import { LongTermMemory, MemoryManager } from '../../memory/memory-manager.ts';
import { goalsInMetadata, SessionGoalStore } from '../../sessions/session-goals.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import { SessionArtifactFiles } from '../../sessions/artifacts/session-artifacts.ts';
import { SessionFolders } from '../../sessions/session-folders.ts';
import type { MessageSender } from '../messages.ts';
import { registerIpcHandlers } from '../register-ipc.ts';
import { registerSideChatIpc } from '../side-chat/register-side-chat-ipc.ts';
import { registerChatIpc } from './register-chat-ipc.ts';

installModelCatalog({ schemaVersion: 1, providers: {} } as ModelCatalog);
attachLogTarget({ write: () => {} });

/**
 * What a request carries when the user typed it; tests spread it into a message or pass it whole
 * as the intent of an edit or a retry.
 */
export const TYPED = { inputOrigin: 'user-keyboard', userActivation: true } as const;

/** A window as the requests of its page name it. */
export class TestWindow {
  readonly events = new TypedEvents<ContentsEvents>();
  /**
   * The class takes nothing out again, so a test that looks late still finds early frames, and a
   * loose condition may match an old one.
   */
  readonly frames: any[] = [];
  readonly contents: MessageSender['contents'] & { destroyed: boolean; on: AppWindow['contents']['on'] };
  /** What the user answers to the next dialogs. */
  answers: { button?: number; saveAs?: string; files?: string[] } = {};
  readonly dialogs = {
    showMessage: async () => ({ button: this.answers.button ?? 0 }),
    saveFile: async () => this.answers.saveAs,
    openFiles: async () => this.answers.files ?? [],
  };
  readonly id: number;
  #waits: (() => void)[] = [];

  constructor(id: number) {
    this.id = id;
    const send = (_channel: string, frame: unknown) => {
      this.frames.push(frame);
      // `splice(0)` empties the list before the waiters wake. One whose frame has not come yet
      // enters itself again in `frame`.
      this.#waits.splice(0).forEach((look) => look());
    };
    this.contents = { id, kind: 'window', destroyed: false, send, on: this.events.on };
  }

  /** The first frame that fits, also when it is still to come. */
  async frame(fits: (frame: any) => unknown): Promise<any> {
    // Looks again after each send. There is no time limit: a frame that never comes leaves the
    // test hanging here.
    for (;;) {
      const found = this.frames.find(fits);
      if (found) return found;
      // Nothing is awaited between the search and this push, so no frame can slip in unseen
      // between the two.
      await new Promise<void>((resolve) => this.#waits.push(resolve));
    }
  }

  /**
   * The flag is set before the event, so that listeners already find the window destroyed.
   */
  close(): void {
    this.contents.destroyed = true;
    this.events.fire('destroyed');
  }
}

/** The chats of a host with one window, its model played by the script. */
export async function startChatDomain(t: TestContext, script: Script, more: object = {}) {
  const home = temporaryHome(t);
  const server = await startModelServer({ script });
  t.after(() => server.close());
  const memory = new LongTermMemory(home);
  // The managers share one long-term memory, but each keeps its sessions in a store of its own
  // name.
  const managerOf = (name: SessionStoreName) => {
    const artifacts = new SessionArtifactFiles(new SessionFolders(name, home));
    return new MemoryManager(memory, new SessionStore({ name, home, artifacts }));
  };
  const memoryManager = managerOf('main');
  // `more` comes last, so a test can replace a service given here. The same object feeds the
  // conversations and the handlers, and both therefore work on the same instances.
  const given = {
    settingsService: settingsFor(server, { privacy: { piiRedactEnabled: false } }),
    memoryManager,
    sideChatMemoryManager: managerOf('side-chat'),
    subAgentMemoryManager: managerOf('subagent'),
    sessionGoalStore: new SessionGoalStore(goalsInMetadata(memoryManager.sessions)),
    ...more,
  };
  const host = { llmFetch: fetch, networkFetch: fetch };
  const services = { ...given, ...buildConversations({ host, ...given } as unknown as BootstrapContext) };
  const window = new TestWindow(1);
  const windows = [window];
  const handlers = new Map<string, (sender: MessageSender, ...args: any[]) => unknown>();
  registerIpcHandlers({
    services: {
      ...services,
      desktop: { getAppWindows: () => windows },
    } as unknown as ServiceMap,
    messages: {
      handle: (channel, listener) => void handlers.set(channel, listener),
      // Synchronous requests and plain events are dropped; only channels that go through `handle`
      // can be tested here.
      handleSync: () => {},
      on: () => () => {},
    },
    getMainWindow: () => windows[0],
    // Closed windows are left out here, while `desktop` above goes on listing them.
    getAppWindows: () => windows.filter(({ contents }) => !contents.destroyed),
    isProduction: false,
    domains: { chat: registerChatIpc, sideChat: registerSideChatIpc },
  });
  const senderOf = (from: TestWindow, url = `isolated-app://qor${APP_PAGE_PATHS.main}`): MessageSender => ({
    contents: from.contents,
    frame: { isMain: true, url },
  });
  return {
    home,
    server,
    services,
    window,
    channels: () => [...handlers.keys()] as RequestChannel[],
    openWindow: () => {
      // Closed windows stay in the list, so ids do not repeat: the first window is 1, the next is
      // 2, even if 1 has closed.
      const opened = new TestWindow(windows.length + 1);
      windows.push(opened);
      return opened;
    },
    // Being async, it turns an error that a handler throws at once into a rejection, which
    // `assert.rejects` can catch. A channel without a handler rejects too.
    ask: async (channel: RequestChannel, ...args: unknown[]): Promise<any> =>
      handlers.get(channel)!(senderOf(window), ...args),
    askFrom: async (from: TestWindow, channel: RequestChannel, ...args: unknown[]): Promise<any> =>
      handlers.get(channel)!(senderOf(from), ...args),
    // The contents are those of the first window; only the address of the page differs.
    askAsStranger: async (channel: RequestChannel, ...args: unknown[]): Promise<any> =>
      handlers.get(channel)!(senderOf(window, 'https://evil.example/'), ...args),
  };
}
