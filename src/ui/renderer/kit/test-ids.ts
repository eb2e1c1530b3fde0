// Ids that tests and other views look for. Views render them from here, so that a renamed id cannot be missed.
export const TEST_IDS = {
  allowSessionButton: 'allow-session-button',
  approvalDock: 'approval-dock',
  approvalDockQueueDepth: 'approval-dock-queue-depth',
  approveButton: 'approve-button',
  composer: 'composer',
  denyButton: 'deny-button',
  openPermanentDenySettings: 'open-permanent-deny-settings',
  questionOverlay: 'question-overlay',
  settingsPageTitle: 'settings-page-title',
  spotlightTourCard: 'spotlight-tour:card',
  tokenCostBadge: 'token-cost-badge',
} as const;

export const execModeTestId = (mode: string) => `exec-mode-${mode}`;

export const testIdSelector = (id: string) => `[data-testid="${id}"]`;

const openDialogs = ['[role="dialog"][data-state="open"]', '[role="alertdialog"][data-state="open"]'];

export const openDialogSelector = openDialogs.join(', ');

// While anything matches, the page belongs to what is open: shortcuts such as the one that starts the tour stay quiet.
export const blockingOverlaySelector = [
  ...openDialogs.map((dialog) => `${dialog}:not(${testIdSelector(TEST_IDS.spotlightTourCard)})`),
  testIdSelector(TEST_IDS.approvalDock),
  testIdSelector(TEST_IDS.questionOverlay),
].join(', ');
