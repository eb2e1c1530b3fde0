/**
 * Names the commands that move, maximize and reopen panes. toggleMaximize has one text for both
 * directions, so it names both outcomes.
 */
export default {
  'mainPanels.command.moveLeft': 'Move the pane left',
  'mainPanels.command.moveRight': 'Move the pane right',
  'mainPanels.command.moveUp': 'Move the pane up',
  'mainPanels.command.moveDown': 'Move the pane down',
  'mainPanels.command.toggleMaximize': 'Maximize the pane or show all',
  'mainPanels.command.reopenClosed': 'Open again what was closed last',
  'mainPanels.command.jumpToUnread': 'Go to what is new',
  'mainPanels.moveToMain': 'Move to the main area',
};
