/**
 * Tells the model that skills are written instructions it can load.
 */
export default {
  'be_skillList.toolDescription': 'List the skills that can be loaded: written instructions for certain kinds of work.',
};
