/**
 * Describes in Korean how installing the starter packages went. Short pill texts pair with full
 * sentences for the installing, error, skipped and failed states. A single failure names the
 * package and its error, while several failures give just a count.
 */
export default {
  'bootstrapStatusPill.pillInstalling': '설치 중',
  'bootstrapStatusPill.installing': '패키지를 설치하고 있습니다.',
  'bootstrapStatusPill.pillError': '설치 실패',
  'bootstrapStatusPill.bootstrapError': '시작 패키지를 설치하지 못했습니다: {message}',
  'bootstrapStatusPill.pillSkipped': '설치 안 됨',
  'bootstrapStatusPill.skipped': '시작 패키지를 설치하지 않았습니다: {reason}',
  'bootstrapStatusPill.pillFailed': '설치 실패',
  'bootstrapStatusPill.singlePluginFailed': '{id}을(를) 설치하지 못했습니다: {error}',
  'bootstrapStatusPill.multiplePluginsFailed': '패키지 {count}개를 설치하지 못했습니다.',
  'bootstrapStatusPill.pillRetryAriaLabel': '다시 시도.',
  'bootstrapStatusPill.dismissNotification': '이 알림 닫기.',
};
