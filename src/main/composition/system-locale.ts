/** The language that the user's system speaks. To the library behind Node, an empty LC_ALL hides the variables below it. */
export function systemLocale({ LC_MESSAGES, LANG }: NodeJS.ProcessEnv = process.env): string {
  const { language } = navigator; // what Intl would answer, without loading it
  return language === 'und' ? LC_MESSAGES || LANG || 'en' : language;
}
