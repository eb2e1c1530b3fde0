/**
 * Labels back and forward, naming the destination when {label} is known.
 */
export default {
  'viewPathNav.back': 'Back',
  'viewPathNav.backTo': 'Back to {label}',
  'viewPathNav.forward': 'Forward',
  'viewPathNav.forwardTo': 'Forward to {label}',
  'viewPathNav.ariaLabel': 'Where you are',
};
