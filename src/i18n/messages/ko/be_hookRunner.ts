/**
 * Tells in Korean which hook, given by {name}, blocked a call.
 */
export default {
  'be_hookRunner.blockedByHook': '{name} 훅이 이 호출을 차단했습니다.',
};
