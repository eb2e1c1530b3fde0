/**
 * Covers in Korean a plugin view that is loading, gone or unsupported.
 */
export default {
  'be_pluginUiHost.pluginUiLoadingDesc': '플러그인을 준비하고 있습니다…',
  'be_pluginUiHost.pluginViewNotFound': '이 보기는 더 이상 없습니다. 플러그인이 제거되었거나 꺼져 있을 수 있습니다.',
  'be_pluginUiHost.cardsUnavailable': '이 버전의 Qor에서는 플러그인 보기를 표시할 수 없습니다.',
};
