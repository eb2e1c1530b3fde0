/**
 * Labels the send and stop buttons and the keyboard shortcut list in Korean, with sending
 * immediately kept distinct from plain sending.
 */
export default {
  'bottomActionRow.sendButton': '보내기',
  'bottomActionRow.cancelButton': '중지',
  'bottomActionRow.shortcuts': '키보드 단축키',
  'bottomActionRow.shortcutSend': '보내기',
  'bottomActionRow.shortcutNewline': '줄바꿈',
  'bottomActionRow.shortcutImmediate': '바로 보내기',
  'bottomActionRow.shortcutCancel': '중지',
  'bottomActionRow.shortcutPalette': '명령 팔레트',
};
