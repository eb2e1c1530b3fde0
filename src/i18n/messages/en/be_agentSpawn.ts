/**
 * Instructs the model in handing work to sub-agents and words the replies it gets back. The
 * descriptions stress that a sub-agent starts with a fresh context, so a task that leans on the
 * conversation would reach it incomplete. A background start returns at once and points to
 * agent_status, whereas a run that ends without text falls back to its state and its {resumeId},
 * which the sentence calls childSessionId. The restored hint covers stored sub-agents with no
 * tracked run.
 */
export default {
  'be_agentSpawn.agentDescription':
    'Name of an agent profile from agent_list. It brings its own instructions, tools and model.',
  'be_agentSpawn.backgroundDescription':
    'True to go on at once while the sub-agent works. It reports when it is done; agent_status tells how far it is.',
  'be_agentSpawn.backgroundStarted':
    'The sub-agent works in the background. Ask agent_status for its progress and result.',
  'be_agentSpawn.emptySummaryFallback':
    'The sub-agent ended without a text (task state {taskState}). Its childSessionId is {resumeId}.',
  'be_agentSpawn.instructionsDescription':
    'The whole task: the sub-agent sees nothing of this conversation. With resumeId, your answer or the next instruction.',
  'be_agentSpawn.resumeIdDescription': 'resumeId of a sub-agent that waits for input, to go on with it.',
  'be_agentSpawn.statusRestoredHint':
    'No run is tracked since the last start, but {count} sub-agents of this conversation are stored. agent_list shows them.',
  'be_agentSpawn.statusToolDescription':
    'Tell how the sub-agents of this conversation stand: what they do, what they wait for and what they found.',
  'be_agentSpawn.titleDescription': 'A few words that name the task for the user.',
  'be_agentSpawn.toolDescription':
    'Hand a bounded task to a sub-agent that works on its own with a fresh context, and get its result. Good for searches through much material and for parts that can be done side by side.',
  'be_agentSpawn.toolsDescription': 'Names of the only tools that it may use. Leave it out to give it yours.',
};
