/**
 * Names the permission modes and describes what each one asks about; unknown has a name but no
 * description. The queue texts nest: with {count} 2, pendingTextCount gives "최근 거부: 2건", and as
 * {pendingText} that makes "최근 거부: 2건. 목록 열기".
 */
export default {
  'permissionModeBadge.mode.strict': '엄격',
  'permissionModeBadge.mode.default': '확인',
  'permissionModeBadge.mode.auto': '자동',
  'permissionModeBadge.mode.allow': '모두 허용',
  'permissionModeBadge.mode.unknown': '알 수 없음',
  'permissionModeBadge.description.strict': '프로젝트 파일을 포함해 변경할 때마다 확인합니다.',
  'permissionModeBadge.description.default': '위험할 수 있는 작업 전에 확인합니다.',
  'permissionModeBadge.description.auto': '검토 모델이 안전한 작업을 판단하고 나머지만 확인합니다.',
  'permissionModeBadge.description.allow': '확인 없이 모두 실행합니다. 격리된 작업에만 사용하세요.',
  'permissionModeBadge.queueLabelCount': '{count}건 거부됨',
  'permissionModeBadge.pendingTextCount': '최근 거부: {count}건',
  'permissionModeBadge.queueButtonLabel': '{pendingText}. 목록 열기',
};
