/**
 * Labels path navigation; "(으)로" suits any ending of {label}.
 */
export default {
  'viewPathNav.back': '뒤로',
  'viewPathNav.backTo': '{label}(으)로 돌아가기',
  'viewPathNav.forward': '앞으로',
  'viewPathNav.forwardTo': '{label}(으)로 나아가기',
  'viewPathNav.ariaLabel': '현재 위치',
};
