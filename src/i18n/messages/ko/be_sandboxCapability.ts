/**
 * Labels in Korean two partial isolation levels: partly isolated, and files only.
 */
export default {
  'be_sandboxCapability.partialLabel': '일부만 격리됨',
  'be_sandboxCapability.fsOnlyLabel': '파일만 격리됨',
};
