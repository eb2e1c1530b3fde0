import type { MemoryReviewerService } from '../../memory/reviewer.ts';
import type { SessionStore } from '../../sessions/session-store.ts';

// What compaction asks of the services around a conversation, besides what its turns do.

declare module '../service-ports.ts' {
  interface SessionStorePort extends Pick<
    SessionStore,
    'folders' | 'saveCheckpointSnapshot' | 'appendCheckpoint' | 'updateSessionMetadata'
  > {}
}

declare module '../contracts.ts' {
  interface ConversationLoopDeps {
    /** Writes the summaries. Without it a conversation is never shortened. */
    memoryReviewer?: Pick<MemoryReviewerService, 'review'>;
  }
}
