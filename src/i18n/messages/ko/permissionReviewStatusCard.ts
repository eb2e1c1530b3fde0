/**
 * Words the stages, risk levels and sources shown for a permission review. The risk texts are
 * short enough to stand in {level}: riskHigh turns approvalRequired into "승인 필요 · 위험 높음".
 */
export default {
  'permissionReviewStatusCard.reviewing': '권한 검토 중',
  'permissionReviewStatusCard.autoApproved': '자동 승인됨',
  'permissionReviewStatusCard.failed': '검토 실패',
  'permissionReviewStatusCard.approvalRequired': '승인 필요 · {level}',
  'permissionReviewStatusCard.riskHigh': '위험 높음',
  'permissionReviewStatusCard.riskMedium': '위험 보통',
  'permissionReviewStatusCard.riskLow': '위험 낮음',
  'permissionReviewStatusCard.reviewComplete': '검토 완료',
  'permissionReviewStatusCard.sourcePlugin': '플러그인',
  'permissionReviewStatusCard.sourceBuiltin': '기본 제공',
  'permissionReviewStatusCard.sourceUnknown': '알 수 없는 출처',
  'permissionReviewStatusCard.purposeLabel': '목적:',
};
