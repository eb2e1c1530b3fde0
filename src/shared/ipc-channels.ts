// The channels of the areas that several surfaces share, each area a flat table of its own.
export const PERMISSIONS = {
  getMode: 'qor:permission:get-mode',
  setMode: 'qor:permission:set-mode',
  modeChanged: 'qor:permissions:mode-changed',
  listRules: 'qor:permission:list-rules',
  listScopedRules: 'qor:permission:list-scoped-rules',
  removeScopedRule: 'qor:permission:remove-scoped-rule',
  addRule: 'qor:permission:add-rule',
  removeRule: 'qor:permission:remove-rule',
  approvalRespond: 'qor:approval:respond',
  approvalPending: 'qor:approval:pending',
  policyGet: 'qor:policy:get',
  policySet: 'qor:policy:set',
  dirDispatch: 'qor:permissions:dir-dispatch',
  reviewerDispatch: 'qor:permissions:reviewer-dispatch',
  judgeGet: 'qor:permissions:judge-get',
  judgeSet: 'qor:permissions:judge-set',
  recentlyDeniedList: 'qor:permissions:recently-denied-list',
  recentlyDeniedRerun: 'qor:permissions:recently-denied-rerun',
  recentlyDeniedChanged: 'qor:permissions:recently-denied-changed',
  auditShow: 'qor:permissions:audit-show',
  auditVerify: 'qor:permissions:audit-verify',
  hookTrustList: 'qor:permissions:hook-trust-list',
  manifestViolation: 'qor:permissions:manifest-violation',
  sandboxCapability: 'qor:permissions:sandbox-capability',
  sandboxCapabilityChanged: 'qor:permissions:sandbox-capability-changed',
  sandboxWindowsStatus: 'qor:permissions:sandbox-windows-status',
  egressDenialsRecent: 'qor:permissions:egress-denials-recent',
  egressGrantsList: 'qor:permissions:egress-grants-list',
  egressGrantRevoke: 'qor:permissions:egress-grant-revoke',
  upstreamProxyGet: 'qor:permissions:upstream-proxy-get',
  upstreamProxySet: 'qor:permissions:upstream-proxy-set',
  sandboxWindowsInstall: 'qor:permissions:sandbox-windows-install',
  approveExtensionsWithoutIsolation: 'qor:permissions:approve-extensions-without-isolation',
  homeTrustReview: 'qor:permissions:home-trust-review',
  homeTrustApprove: 'qor:permissions:home-trust-approve',
  homeTrustRemove: 'qor:permissions:home-trust-remove',
  approvalSentenceSelect: 'qor:permissions:approval-sentence-select',
  userApprovalRecord: 'qor:permissions:user-approval-record',
  userApprovalRevoke: 'qor:permissions:user-approval-revoke',
  userApprovalList: 'qor:permissions:user-approval-list',
  userApprovalHit: 'qor:permissions:user-approval-hit',
  reviewSuggestion: 'qor:permissions:review-suggestion',
  configChanged: 'qor:permissions:config-changed',
} as const;

/**
 * Here the last part of each channel is its key in kebab case. `run` is also the beginning of
 * `run-progress`, `run-started` and others, so names must be compared whole, not by prefix. `as
 * const` keeps the literal types, which lets the compiler catch a misspelled key, but it does not
 * freeze the table at run time.
 */
export const WORK_BOARD = {
  list: 'qor:work-board:list',
  get: 'qor:work-board:get',
  add: 'qor:work-board:add',
  update: 'qor:work-board:update',
  transition: 'qor:work-board:transition',
  complete: 'qor:work-board:complete',
  reopen: 'qor:work-board:reopen',
  remove: 'qor:work-board:remove',
  itemChanged: 'qor:work-board:item-changed',
  run: 'qor:work-board:run',
  runProgress: 'qor:work-board:run-progress',
  runStarted: 'qor:work-board:run-started',
  runFinished: 'qor:work-board:run-finished',
  runFailed: 'qor:work-board:run-failed',
  generateReport: 'qor:work-board:generate-report',
  runBriefing: 'qor:work-board:run-briefing',
  steerRun: 'qor:work-board:steer-run',
  cancelRun: 'qor:work-board:cancel-run',
  decidePlan: 'qor:work-board:decide-plan',
  runTranscript: 'qor:work-board:run-transcript',
  acceptProposal: 'qor:work-board:accept-proposal',
  dismissProposal: 'qor:work-board:dismiss-proposal',
} as const;

/**
 * Channel names cannot be derived from the keys: `acknowledgeResult` stands for `ack-result` and
 * `acknowledgeFailure` for `ack-failure`. Take the string from the table instead of building it.
 */
export const ROUTINES = {
  list: 'qor:routines:list',
  add: 'qor:routines:add',
  remove: 'qor:routines:remove',
  triggerNow: 'qor:routines:trigger-now',
  fired: 'qor:routines:fired',
  pendingResults: 'qor:routines:pending-results',
  acknowledgeResult: 'qor:routines:ack-result',
  acknowledgeFailure: 'qor:routines:ack-failure',
  update: 'qor:routines:update',
  pause: 'qor:routines:pause',
  resume: 'qor:routines:resume',
  listOccurrences: 'qor:routines:list-occurrences',
  runningStarted: 'qor:routines:running-started',
  runningFinished: 'qor:routines:running-finished',
  failed: 'qor:routines:failed',
} as const;

/**
 * Singular and plural differ between neighbours: `setKind` goes with `set-kind`, but
 * `kindsChanged` with `kinds-changed`. A mistyped literal elsewhere would simply be another
 * channel, so refer to the key.
 */
export const ALERTS = {
  listKinds: 'qor:alerts:list-kinds',
  removePredecessor: 'qor:alerts:remove-predecessor',
  setKind: 'qor:alerts:set-kind',
  setOsNotificationsEnabled: 'qor:alerts:set-os-notifications-enabled',
  kindsChanged: 'qor:alerts:kinds-changed',
  cardClosed: 'qor:alerts:card-closed',
  listOpen: 'qor:alerts:list-open',
} as const;

/**
 * Separate from the `qor:approval:` channels in `PERMISSIONS`. The key `list` also occurs in
 * `WORK_BOARD` and `ROUTINES`; the area in the middle of the string keeps the channels apart, but
 * spreading these tables into one object would let the later `list` replace the earlier.
 */
export const WORK_APPROVALS = {
  list: 'qor:work-approvals:list',
  changed: 'qor:work-approvals:changed',
} as const;

/**
 * The version is part of the constant's name alone. The strings carry none, so another table that
 * reused them would share these channels.
 */
export const OVERLAY_V1 = {
  show: 'qor:overlay:show',
  dismiss: 'qor:overlay:dismiss',
} as const;

export const SETTINGS = {
  updated: 'qor:settings:updated',
} as const;

export const MARKETPLACE = {
  announcements: 'qor:marketplace:announcements',
} as const;

/**
 * The two pairs are named differently: `nativeContextAction` drops the word menu, while
 * `dynamicMenuAction` keeps it. `qor:ui:dynamic-menu` is also a prefix of its action channel, so a
 * test with `startsWith` would take one for the other.
 */
export const UI = {
  nativeContextMenu: 'qor:ui:native-context-menu',
  nativeContextAction: 'qor:ui:native-context-action',
  dynamicMenu: 'qor:ui:dynamic-menu',
  dynamicMenuAction: 'qor:ui:dynamic-menu-action',
} as const;
