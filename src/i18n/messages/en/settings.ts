/**
 * Separates the interface language from the answer language, which follows what the user writes.
 */
export default {
  'settings.appearance.language.title': 'Language',
  'settings.appearance.language.description':
    'The language of the interface. The agent answers in the language that you write in.',
};
