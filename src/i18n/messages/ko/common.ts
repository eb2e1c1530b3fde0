/**
 * Holds short Korean button labels for common actions.
 */
export default {
  'common.cancel': '취소',
  'common.save': '저장',
  'common.delete': '삭제',
  'common.retry': '다시 시도',
  'common.close': '닫기',
};
