/**
 * Labels the plugin update notice, with separate texts for one and for many because the singular
 * carries no {count}.
 */
export default {
  'pluginUpdatesPill.pillLabelOne': '1 update',
  'pluginUpdatesPill.pillLabelMany': '{count} updates',
  'pluginUpdatesPill.summaryOne': 'An update waits for you:',
  'pluginUpdatesPill.summaryMany': '{count} updates wait for you:',
  'pluginUpdatesPill.pillAriaLabel': 'Review plugin updates',
  'pluginUpdatesPill.skipTitle': 'Not now',
  'pluginUpdatesPill.skipAriaLabel': 'Put off plugin updates',
};
