/*
 * Runs a main chat for tests on a scripted model server, with its sessions in a temporary home of
 * its own. The conversation starts first, its loop goes into the service, and the command port
 * joins that service to a fresh surface runtime. Turn events gather in one array that tests read
 * afterwards. Disposing the result ends the conversation and deletes the home.
 */
import type { TurnEvent } from '../../../shared/turn-event.ts';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Script } from '../../../../test/model-server/model-server.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { ConversationLoopDeps } from '../contracts.ts';
import { startConversation } from '../conversation.fixture.ts';
import { createConversationSurfaceRuntime } from '../events/surface-runtime.ts';
import { createConversationCommandPort } from './command-port.ts';
import type { ChatServiceContext } from './contracts.ts';

/** The main chat with the port that everybody commands it through. */
export async function startChat(
  script: Script,
  { deps = {}, ...context }: Partial<ChatServiceContext> & { deps?: Partial<ConversationLoopDeps> } = {},
) {
  const home = mkdtempSync(join(tmpdir(), 'qor-chat-'));
  process.env.QOR_HOME = home; // each test file has a process of its own
  const memoryManager = { sessions: new SessionStore({ home }) };
  // The spread comes last, so a test can hand the loop another memory manager. The service below
  // keeps the local one unless the context replaces that too.
  const { loop, server, ...conversation } = await startConversation(script, { memoryManager, ...deps });
  const service: ChatServiceContext = {
    conversationLoop: loop,
    settingsService: { get: () => ({ piiRedactEnabled: false }) },
    memoryManager,
    ...context,
  };
  const runtime = createConversationSurfaceRuntime();
  const events: TurnEvent[] = [];
  // Subscribed before the port is handed out, so the array also holds the first event of the first
  // turn.
  runtime.timeline.subscribe(({ event }) => void events.push(event));
  return {
    home,
    loop,
    server,
    service,
    runtime,
    events,
    port: createConversationCommandPort(service, runtime),
    async [Symbol.asyncDispose]() {
      // The conversation ends before its folder goes. The other way round, a late write would meet
      // a missing folder.
      await conversation[Symbol.asyncDispose]();
      rmSync(home, { recursive: true, force: true });
    },
  };
}

/**
 * Extra fields come last and win over the defaults, inputOrigin included.
 */
export const typed = (input: string, more: object = {}) => ({
  kind: 'message.send' as const,
  payload: { input, attachments: [], inputOrigin: 'user-keyboard', userActivation: true, ...more },
});
