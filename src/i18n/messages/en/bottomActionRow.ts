/**
 * Labels the send and stop buttons and a list of keyboard shortcuts. Both places use "Send" and
 * "Stop", so reword them together.
 */
export default {
  'bottomActionRow.sendButton': 'Send',
  'bottomActionRow.cancelButton': 'Stop',
  'bottomActionRow.shortcuts': 'Keyboard shortcuts',
  'bottomActionRow.shortcutSend': 'Send',
  'bottomActionRow.shortcutNewline': 'New line',
  'bottomActionRow.shortcutImmediate': 'Send at once',
  'bottomActionRow.shortcutCancel': 'Stop',
  'bottomActionRow.shortcutPalette': 'Command palette',
};
