/**
 * Reports an interface language that could not be loaded, named by {locale}.
 */
export default {
  'floatingDock.languageUnavailable': '{locale} 인터페이스 언어를 불러오지 못했습니다.',
};
