/**
 * Supplies Korean text for document upgrade notices and routine messages, with named braces
 * marking values filled in later.
 */
export default {
  'be_boot.upgradeNotificationTitle': '문서의 새 버전',
  'be_boot.upgradeNotificationBody':
    '{markerSummary}의 새 버전이 있습니다. 직접 작성한 내용은 그대로 두었습니다. 설정에서 적용 방법을 선택해 주세요.',
  'be_boot.upgradeMarkersPlural': '문서 {count}개',
  'be_boot.routineWakeNote': '루틴 "{title}": {prompt}',
  'be_boot.routineNotificationFallbackTitle': '루틴',
};
