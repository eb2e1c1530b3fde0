/**
 * Says which hook stopped a call, naming it through {name}.
 */
export default {
  'be_hookRunner.blockedByHook': 'The hook {name} blocked this call.',
};
