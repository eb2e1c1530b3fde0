/**
 * Explains why a terminal already shown elsewhere is not drawn here.
 */
export default {
  'ptyTerminal.mountedElsewhere': '이 터미널은 이 창의 다른 곳에 표시되어 있습니다.',
};
