/**
 * Words the choice of where work approvals appear. Each choice has a name and a hint under the
 * same suffix, and approvalSurfaceReadInvalid names chat as the fallback.
 */
export default {
  'workBoard.approvalSurfaceTitle': '작업 보드의 확인 요청',
  'workBoard.approvalSurfaceDescription':
    '작업 보드의 작업이 실행 전에 확인을 요청할 곳입니다. 작업 보드는 아직 없으며, 선택은 저장해 둡니다.',
  'workBoard.approvalSurface.chat': '채팅',
  'workBoard.approvalSurface.dialog': '대화 상자',
  'workBoard.approvalSurfaceHint.chat': '해당 대화의 입력창 위에 표시합니다.',
  'workBoard.approvalSurfaceHint.dialog': '작업 보드에서 바로 표시합니다.',
  'workBoard.approvalSurfaceReadInvalid': '저장된 값을 사용할 수 없습니다. 고칠 때까지 채팅에 표시합니다.',
  'workBoard.approvalSurfaceSaveFailed': '선택을 저장하지 못했습니다.',
};
