/**
 * Reports that the interface language {locale} could not be loaded.
 */
export default {
  'floatingDock.languageUnavailable': 'The {locale} interface language could not be loaded.',
};
