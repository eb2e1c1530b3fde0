/**
 * Tells the model which agents it can start and how to continue one it already has. The guidance
 * relies on the names agent_spawn and resumeId, so renaming either means changing this text too.
 */
export default {
  'be_agentList.existingGuidance':
    'These sub-agents were started from this conversation. Continue one that is resumable with agent_spawn and its resumeId instead of starting the same work again.',
  'be_agentList.toolDescription':
    'List the agent profiles that a task can be handed to with agent_spawn, and the sub-agents that this conversation has started.',
};
