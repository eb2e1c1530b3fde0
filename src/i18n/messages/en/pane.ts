/**
 * Labels the controls and states of split panes. restore is the counterpart of maximize and shows
 * all panes again, while hiddenPanes and hiddenNeedsYou speak of panes out of sight.
 */
export default {
  'pane.resize': 'Resize panes',
  'pane.splitRight': 'New pane to the right',
  'pane.splitDown': 'New pane below',
  'pane.maximize': 'Maximize pane',
  'pane.restore': 'Show all panes',
  'pane.close': 'Close pane',
  'pane.backToChat': 'Back to chat',
  'pane.move': 'Drag to move this pane',
  'pane.hiddenPanes': 'Other panes ({count})',
  'pane.hiddenNeedsYou': 'A hidden pane is waiting for you',
  'pane.viewUnavailable': 'This view is not available in this version of Qor.',
  'pane.agentWorking': 'Working',
};
