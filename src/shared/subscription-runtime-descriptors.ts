import { isSubscriptionRuntimeId, type SubscriptionRuntimeId } from './subscription-runtimes.ts';

/** What a window says of a program that answers chat on the user's own plan, and what it offers for it. */
export interface SubscriptionRuntimeDescriptor {
  readonly id: SubscriptionRuntimeId;
  readonly label: string;
  /** The plan that is drawn on. */
  readonly planName: string;
  /** A choice without a model means the program's own. */
  readonly offersCliDefaultModel?: true;
  readonly offersReasoningSpeed?: true;
  /** Where the user manages the plan's usage, if that is known. */
  readonly usageSettingsUrl?: string;
}

export const SUBSCRIPTION_RUNTIME_DESCRIPTORS: readonly SubscriptionRuntimeDescriptor[] = Object.freeze([
  { id: 'codex', label: 'Codex', planName: 'ChatGPT' },
  { id: 'chatgpt-plan', label: 'ChatGPT plan', planName: 'ChatGPT', offersReasoningSpeed: true },
  { id: 'kimi-code', label: 'Kimi Code', planName: 'Kimi' },
  { id: 'grok-build', label: 'Grok Build', planName: 'Grok' },
  { id: 'claude-code', label: 'Claude Code', planName: 'Claude', offersCliDefaultModel: true },
]);

export const subscriptionRuntimeDescriptor = (id: unknown): SubscriptionRuntimeDescriptor | undefined =>
  isSubscriptionRuntimeId(id) ? SUBSCRIPTION_RUNTIME_DESCRIPTORS.find((row) => row.id === id) : undefined;

const EFFORTS = { instant: 'none', medium: 'medium', high: 'high' } as const;
export type SubscriptionReasoningSpeed = keyof typeof EFFORTS;

export function subscriptionReasoningSpeedEffort(speed: string): (typeof EFFORTS)[SubscriptionReasoningSpeed] {
  if (!Object.hasOwn(EFFORTS, speed)) throw new Error(`unknown reasoning speed: ${speed}`);
  return EFFORTS[speed as SubscriptionReasoningSpeed];
}
