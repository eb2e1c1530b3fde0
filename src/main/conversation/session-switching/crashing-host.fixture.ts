import type { Script } from '../../../../test/model-server/model-server.ts';
import type { ChatMessage } from '../../../shared/chat-message.ts';
import { SessionStore } from '../../sessions/session-store.ts';
import type { TurnPartial } from '../../sessions/turn-journal-record.ts';
import { userContentText } from '../history/token-estimate.ts';
import { fakeTools, startConversation, type TestConversation } from '../conversation.fixture.ts';
import { TurnJournal } from '../turn/turn-journal.ts';

// A host that is killed in the middle of a turn. It tells its parent what lies on the disk, and the parent chooses the
// moment.

/** What the child tells: the rows that are saved, or the answer that is being streamed. */
export type SavedProgress = { rows: string[] } | { partial: string };

export interface CrashPlan {
  home: string;
  sessionId?: string;
  script: Script;
  inputs: string[];
}

class TellingStore extends SessionStore {
  override async writeTurnPartial(sessionId: string, startedAt: number, partial?: TurnPartial): Promise<void> {
    await super.writeTurnPartial(sessionId, startedAt, partial);
    if (partial) process.send?.({ partial: partial.content } satisfies SavedProgress);
  }

  override async appendSessionProgress(sessionId: string, rows: ChatMessage[] | (() => readonly ChatMessage[])) {
    const result = await super.appendSessionProgress(sessionId, rows);
    process.send?.({ rows: outlineOf(this.loadSession(sessionId)!) } satisfies SavedProgress);
    return result;
  }
}

export const outlineOf = (rows: readonly ChatMessage[]): string[] =>
  rows.map((row) =>
    row.role === 'tool_result' ? `result ${row.toolUseId}` : `${row.role} ${userContentText(row.content)}`,
  );

/** The tool "hangs" never ends. */
export function startHost(store: SessionStore, script: Script): Promise<TestConversation> {
  return startConversation(script, {
    ...fakeTools({ works: async () => ({}), hangs: () => new Promise(() => undefined) }),
    memoryManager: { sessions: store },
    createTurnJournal: (sessionId, history) => new TurnJournal(store, sessionId, history, { partialIntervalMs: 0 }),
  });
}

if (import.meta.main) {
  process.once('message', async ({ home, sessionId, script, inputs }: CrashPlan) => {
    const host = await startHost(new TellingStore({ home }), script);
    if (sessionId) await host.loop.loadSession(sessionId);
    process.send?.({ sessionId: host.loop.getSessionId() });
    for (const input of inputs) await host.say(input);
  });
}
