/**
 * Gives lower-case labels for confinement that is less than complete.
 */
export default {
  'be_sandboxCapability.partialLabel': 'partly confined',
  'be_sandboxCapability.fsOnlyLabel': 'files only',
};
