/**
 * Gives the reason why a shortcut cannot be changed here, one text per cause. global differs from
 * the rest: such a key can be changed, but is set separately because it works outside the app.
 */
export default {
  'shortcutsTab.readOnly.devOnly': '개발용 빌드에서만 사용할 수 있습니다.',
  'shortcutsTab.readOnly.copyKey': '복사 키와 함께 쓰이므로 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.zoom': '확대/축소 키는 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.system': '시스템에서 정한 키입니다.',
  'shortcutsTab.readOnly.composer': '입력창의 기본 키는 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.layeredPalette': '명령 메뉴의 키를 따릅니다.',
  'shortcutsTab.readOnly.plainPaste': '붙여넣기 키와 함께 쓰이므로 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.lists': '목록 안의 키는 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.approval': '요청에 답하는 키는 바꿀 수 없습니다.',
  'shortcutsTab.readOnly.global': 'Qor 밖에서도 작동하므로 따로 설정합니다.',
};
