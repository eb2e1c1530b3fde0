/**
 * Explains in Korean why a permission mode change was refused, and words the approval request for
 * one. The refusals say that the mode stayed as it was, so a failed record write is not mistaken
 * for a completed change.
 */
export default {
  'be_permissionModeApply.externalModeForbidden': '"{mode}" 모드는 Qor에서만 선택할 수 있습니다.',
  'be_permissionModeApply.externalDurableForbidden':
    '권한 모드를 계속 유지되도록 바꾸는 것은 Qor에서만 할 수 있습니다.',
  'be_permissionModeApply.approvalGateUnavailable': '여기서는 권한 모드 변경을 확인할 사람이 없습니다.',
  'be_permissionModeApply.durableModeDenied': '변경이 확인되지 않아 권한 모드를 바꾸지 않았습니다.',
  'be_permissionModeApply.auditChainNotReady': '지금은 권한 기록을 쓸 수 없어 권한 모드를 바꾸지 않았습니다.',
  'be_permissionModeApply.auditWriteFailed': '기록할 수 없어 권한 모드를 바꾸지 않았습니다: {message}',
  'be_permissionModeApply.approvalReason': '권한 모드를 "{mode}"(으)로 변경',
};
