/**
 * Describes a requested tool call by its impact, so the user sees the consequence before approving
 * it.
 */
export default {
  'toolApprovalDialog.impactRead': 'Read data',
  'toolApprovalDialog.impactWrite': 'Change files or data',
  'toolApprovalDialog.impactNetwork': 'Send data over the network',
  'toolApprovalDialog.impactShell': 'Run a command on this computer',
  'toolApprovalDialog.impactMeta': 'Change settings of the app or of an agent',
};
