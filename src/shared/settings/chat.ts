/*
 * Holds the chat section with its defaults and reads it back from storage. keepValid first settles
 * each member by its type, then the two round counts are brought to whole numbers within their
 * range.
 */
import { SUBAGENT_MAX_ROUNDS_DEFAULT } from '../tool-timeout-policy.ts';
import { isFlag, isText, keepValid, oneOf } from './keep-valid.ts';

export const PROCESSING_DISPLAY_LEVELS = ['tools', 'reasoning', 'full'] as const;
export type ProcessingDisplayLevel = (typeof PROCESSING_DISPLAY_LEVELS)[number];
export const isProcessingDisplayLevel = oneOf(PROCESSING_DISPLAY_LEVELS);

export interface ChatSettings {
  systemPrompt: string;
  autoCompact: boolean;
  processingDisplayLevel: ProcessingDisplayLevel;
  subAgentMaxRounds: number;
  /** Rounds without visible progress after which the agent is reminded; 0 never reminds. */
  progressNudgeRounds: number;
}

export const DEFAULT_CHAT: Readonly<ChatSettings> = Object.freeze({
  systemPrompt:
    "You are Qor, an agent that works beside the user across the web, the terminal, and their files. You provide accurate, helpful answers grounded in the user's documents and context. Respond in the user's language.",
  autoCompact: true,
  processingDisplayLevel: 'full',
  subAgentMaxRounds: SUBAGENT_MAX_ROUNDS_DEFAULT,
  progressNudgeRounds: 10,
});

/**
 * Unlike the global isFinite, Number.isFinite converts nothing, so the text "5" is refused along
 * with NaN and the infinities.
 */
const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

export function normalizeChat(stored: unknown): ChatSettings {
  const chat = keepValid<ChatSettings>(DEFAULT_CHAT, stored, {
    systemPrompt: isText,
    autoCompact: isFlag,
    processingDisplayLevel: isProcessingDisplayLevel,
    subAgentMaxRounds: isFiniteNumber,
    progressNudgeRounds: isFiniteNumber,
  });
  // Rounding down comes before the lower bound: 0.5 sub-agent rounds become 0 and then 1, and a
  // nudge count of -3 becomes 0, which turns reminders off.
  return {
    ...chat,
    subAgentMaxRounds: Math.max(1, Math.floor(chat.subAgentMaxRounds)),
    progressNudgeRounds: Math.max(0, Math.floor(chat.progressNudgeRounds)),
  };
}
