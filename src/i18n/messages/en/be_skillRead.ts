/**
 * Describes reading a skill's files; the skill must already be loaded, since its listing supplies
 * the paths.
 */
export default {
  'be_skillRead.resourcePathDescription': 'The path of the file as the loaded skill lists it.',
  'be_skillRead.skillNameDescription': 'The name of a skill that was loaded in this conversation.',
  'be_skillRead.toolDescription': 'Read one of the files that a loaded skill brings with it.',
};
