import type { SessionGoalStore } from '../../sessions/session-goals.ts';
import type { ProjectContext, TurnCallbacks, TurnResult } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import type { AutomaticMemoryCapture } from '../post-turn/post-turn-hook-chain.ts';
import type { SubscriptionModelCheck } from './check-model.ts';

// What commands ask of services that turns do not need. Where one is missing, its command says so.
declare module '../contracts.ts' {
  interface ConversationLoopDeps {
    memoryCaptureService?: AutomaticMemoryCapture & {
      captureExplicit(capture: ExplicitCapture): Promise<ExplicitCaptureResult>;
    };
    sessionGoalStore?: Pick<SessionGoalStore, 'get' | 'set'>;
    /** Answers the text that the user sees. */
    runPermissionCommand?: (
      args: string,
      conversation: Pick<ConversationLoop, 'addSessionAdditionalDirectory'>,
    ) => Promise<string>;
    checkSubscriptionModel?: SubscriptionModelCheck;
  }
}

export interface ExplicitCapture extends ProjectContext {
  title: string;
  content: string;
  sessionId: string;
  anchorMessageId?: string;
}

export interface ExplicitCaptureResult {
  status: string;
  entry?: { title: string };
}

export interface SlashCommand {
  loop: ConversationLoop;
  /** Trimmed at its end only. */
  args: string;
  callbacks: TurnCallbacks;
  anchorMessageId: string;
}

export type SlashCommandRun = (command: SlashCommand) => string | TurnResult | Promise<string | TurnResult>;
