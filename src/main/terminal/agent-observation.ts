/** While an agent's command runs in its own terminal, others can follow it. The user's typing ends that. */
export interface AgentObservation {
  readonly blockId: number;
  /** What comes now is no longer the agent's alone. */
  revoke(): void;
  stop(): void;
}
