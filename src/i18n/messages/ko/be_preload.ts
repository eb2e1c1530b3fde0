/**
 * Reports in Korean that a plugin action returned an invalid result.
 */
export default {
  'be_preload.invalidPluginActionResult': '플러그인 작업의 결과가 올바르지 않습니다.',
};
