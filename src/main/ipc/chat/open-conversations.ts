import type { ConversationLoop } from '../../conversation/conversation-loop.ts';
import type { WindowContents } from './chat-context.ts';

// The conversations that windows have open, of every kind of chat. Whoever has something for the user of a session finds
// here which window shows it.
export interface OpenConversation {
  readonly loop: ConversationLoop;
  readonly host: WindowContents | undefined;
  /** Ends what runs in it and turns to an empty session. What is saved of the old one has been asked for by then. */
  abandonSession(): Promise<void>;
}

const sources = new Set<() => readonly OpenConversation[]>();

export const offerOpenConversations = (source: () => readonly OpenConversation[]): void => void sources.add(source);

export const openConversationOf = (sessionId: string): OpenConversation | undefined =>
  [...sources].flatMap((source) => source()).find(({ loop }) => loop.getSessionId() === sessionId);

/** The page of the window that shows the session. */
export function sessionHostContents(sessionId: string): WindowContents | undefined {
  const host = openConversationOf(sessionId)?.host;
  return host?.destroyed ? undefined : host;
}
