/**
 * Words the privacy settings and their statistics. The sparkline text states a minimum of two days
 * of records, which must match the rule that decides when the graph appears.
 */
export default {
  'privacyTab.pageTitle': '개인정보',
  'privacyTab.pageDescription': '이 컴퓨터를 떠나기 전에 제거되는 내용입니다.',
  'privacyTab.redact': '모델에 개인정보 숨기기',
  'privacyTab.redactHint': '이메일 주소, 전화번호 등을 메시지를 보내기 전에 바꿉니다.',
  'privacyTab.statsTitle': '숨긴 내용',
  'privacyTab.statsDescription': '최근 {days}일 동안 바꾼 비밀번호, 키, 개인정보입니다.',
  'privacyTab.statsFailed': '통계를 읽지 못했습니다.',
  'privacyTab.total': '바꾼 항목: {count}',
  'privacyTab.sparklineInsufficientData': '기록이 이틀 이상 쌓이면 그래프가 나타납니다.',
};
