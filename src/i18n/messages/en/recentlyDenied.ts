/**
 * Texts for the list of refused agent actions. Running one after all still asks for approval
 * again, and an entry may no longer be runnable.
 */
export default {
  'recentlyDenied.title': 'Refused lately',
  'recentlyDenied.description': 'Actions of agents that were refused. You can have one run after all.',
  'recentlyDenied.error': 'The list or the action failed.',
  'recentlyDenied.empty': 'Nothing was refused.',
  'recentlyDenied.rerun': 'Run after all',
  'recentlyDenied.freshApproval': 'You are asked once more before it runs.',
  'recentlyDenied.unavailable': 'It can no longer be run.',
};
