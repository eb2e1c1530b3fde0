/**
 * Reports a failed save of the settings, without giving a reason.
 */
export default {
  'useSettingsOrchestration.saveFailed': 'The settings could not be saved.',
};
