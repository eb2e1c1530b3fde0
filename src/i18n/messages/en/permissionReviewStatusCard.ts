/**
 * Shows how the review of a permission stands, with its risk, source and purpose. The risk texts
 * are in lower case because they fit the {level} slot of approvalRequired, as in "Approval needed
 * · high risk"; used alone they would lack a capital.
 */
export default {
  'permissionReviewStatusCard.reviewing': 'Reviewing permission',
  'permissionReviewStatusCard.autoApproved': 'Approved automatically',
  'permissionReviewStatusCard.failed': 'Review failed',
  'permissionReviewStatusCard.approvalRequired': 'Approval needed · {level}',
  'permissionReviewStatusCard.riskHigh': 'high risk',
  'permissionReviewStatusCard.riskMedium': 'medium risk',
  'permissionReviewStatusCard.riskLow': 'low risk',
  'permissionReviewStatusCard.reviewComplete': 'reviewed',
  'permissionReviewStatusCard.sourcePlugin': 'Plugin',
  'permissionReviewStatusCard.sourceBuiltin': 'Built-in',
  'permissionReviewStatusCard.sourceUnknown': 'Unknown source',
  'permissionReviewStatusCard.purposeLabel': 'Purpose:',
};
