/**
 * Covers loading a skill, for the model that calls the tool and for the user who approves it. The
 * approval text promises that the answer lasts until the skill changes.
 */
export default {
  'be_skillLoad.approvalReason':
    'The agent wants to follow the instructions of the skill "{name}". Your answer is remembered until the skill changes.',
  'be_skillLoad.skillNameDescription': 'The name of the skill as it is listed.',
  'be_skillLoad.toolDescription':
    'Load the instructions of a skill into this conversation. Do it before you begin the kind of work that the skill is for, and then follow it.',
};
