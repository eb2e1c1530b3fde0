/**
 * Tells a parent agent what became of its directive: it is either refused for good, or kept until
 * the sub-agent is resumed.
 */
export default {
  'be_parentDirective.notResumableGuidance':
    'This sub-agent neither runs nor waits for input, so it cannot be steered any more. Use what it returned, or start a new one.',
  'be_parentDirective.queuedForResumeGuidance':
    'The sub-agent does not run now. It gets the directive when you resume it with agent_spawn and its resumeId.',
};
