export default {
  'common.cancel': '취소',
};
