/**
 * Names the four window controls in Korean; restore means the earlier size.
 */
export default {
  'customTitleBar.minimize': '최소화',
  'customTitleBar.maximize': '최대화',
  'customTitleBar.restore': '이전 크기로',
  'customTitleBar.close': '닫기',
};
