/**
 * Stands in for a terminal that another place in the window already shows.
 */
export default {
  'ptyTerminal.mountedElsewhere': 'This terminal is shown elsewhere in this window.',
};
