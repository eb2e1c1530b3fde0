/**
 * Names in Korean the kinds of sensitive data that a pattern match can report.
 */
export default {
  'be_dlp.patternCredential': '인증 정보',
  'be_dlp.patternResidentId': '주민등록번호',
  'be_dlp.patternEmail': '이메일 주소',
  'be_dlp.patternPhoneNumber': '전화번호',
  'be_dlp.patternCreditCard': '카드 번호',
};
