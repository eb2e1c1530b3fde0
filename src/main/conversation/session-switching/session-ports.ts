import type { SessionStore } from '../../sessions/session-store.ts';

// What a change of session asks of the services around a conversation, besides what its turns do.

declare module '../service-ports.ts' {
  interface SessionStorePort extends Pick<
    SessionStore,
    | 'whenSaved'
    | 'loadSession'
    | 'listSessions'
    | 'loadSessionMetadata'
    | 'saveSessionMetadata'
    | 'loadCheckpointSnapshot'
    | 'rehydrateToolResultArtifacts'
    | 'copyToolOutputArtifacts'
  > {}

  interface SystemPromptPort {
    setProjectContext(context: { projectRoot: string; projectName: string; isDefault?: true } | null): void;
  }
}

declare module '../contracts.ts' {
  interface ConversationLoopDeps {
    /** The skills that a session has loaded. */
    skillOverlay?: { clear(sessionId: string): void };
  }
}
