/**
 * Names the invalid setting by {field} and {path} when provider settings cannot be used.
 */
export default {
  'providerSettingsError.title': 'Model provider settings cannot be used',
  'providerSettingsError.detail':
    'The value of "{field}" in {path} is not valid. Correct or remove it, then start Qor again.',
};
