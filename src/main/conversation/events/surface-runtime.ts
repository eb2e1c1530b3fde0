/*
 * Builds the set of objects that the surfaces of one conversation share. Each call makes a fresh
 * set, and its parts must be used together.
 */
import { ConversationTimeline } from './conversation-timeline.ts';
import { createPublicTurnRegistry, type PublicTurnRegistry } from './public-turns.ts';
import { createSharedConversationTimeline, type SharedConversationTimeline } from './shared-timeline.ts';
import { createTurnActivityTracker, type TurnActivityTracker } from './turn-activity.ts';

/** What the windows and remote surfaces that drive one conversation have in common. */
export interface ConversationSurfaceRuntime {
  readonly activity: TurnActivityTracker;
  readonly timeline: ConversationTimeline;
  readonly turns: PublicTurnRegistry;
  readonly sharedProjection: SharedConversationTimeline;
}

export function createConversationSurfaceRuntime(): ConversationSurfaceRuntime {
  // The shared projection listens to this same instance, so what is published on the returned
  // timeline can reach remote readers once the projection is started.
  const timeline = new ConversationTimeline();
  return {
    activity: createTurnActivityTracker(),
    timeline,
    turns: createPublicTurnRegistry(),
    sharedProjection: createSharedConversationTimeline(timeline),
  };
}
