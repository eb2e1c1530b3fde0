/**
 * Explains why a page already shown elsewhere is not drawn here.
 */
export default {
  'webSurface.mountedElsewhere': '이 페이지는 이 창의 다른 곳에 표시되어 있습니다.',
};
