/**
 * Words the usage tables by provider and by model. noData is for an empty record, loadError for
 * one that could not be read.
 */
export default {
  'usageDashboard.loading': '사용량을 읽는 중…',
  'usageDashboard.loadError': '사용량을 읽지 못했습니다.',
  'usageDashboard.noData': '아직 사용량이 없습니다.',
  'usageDashboard.perVendor': '제공자별',
  'usageDashboard.perModel': '모델별',
  'usageDashboard.colVendor': '제공자',
  'usageDashboard.colModel': '모델',
  'usageDashboard.colTokens': '토큰',
  'usageDashboard.subscriptionUsageTitle': '구독으로 사용',
  'usageDashboard.subscriptionRuntime': '구독',
};
