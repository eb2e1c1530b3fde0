/**
 * Explains hidden notices and labels the button that brings them back.
 */
export default {
  'notices.showHiddenHint': 'Notices that you chose not to see again stay hidden until you bring them back.',
  'notices.showHiddenAgain': 'Show hidden notices again',
};
