/**
 * Tells the user that the settings could not be saved.
 */
export default {
  'useSettingsOrchestration.saveFailed': '설정을 저장하지 못했습니다.',
};
