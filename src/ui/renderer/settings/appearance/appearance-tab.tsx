/*
 * Puts the page for appearance together from independent sections, in the order in which they are
 * shown. The tab holds no state and hands nothing down. The language section is defined here
 * because it works on the i18n provider and not on the appearance settings.
 */
import { localeInfo, visibleLocalesFor } from '../../../../i18n/locale.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { useSettingsPage } from '../settings-page.ts';
import { GlassTintSection } from './glass-tint-section.tsx';
import { SchemeSection } from './scheme-section.tsx';
import { TerminalFontSection } from './terminal-font-section.tsx';
import { UiFontSection } from './ui-font-section.tsx';

export default function AppearanceTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('appearanceTab.pageTitle')} />
      <LanguageSection />
      <SchemeSection />
      <GlassTintSection />
      <UiFontSection />
      <TerminalFontSection />
    </>
  );
}

/**
 * The choices are the visible locales, labelled with their own native names, or with the bare code
 * where no info is found.
 */
function LanguageSection() {
  const { t, locale, setLocale } = useI18n();
  const { notifySaved } = useSettingsPage();
  return (
    <SettingsSection
      anchor="appearance-language"
      title={t('settings.appearance.language.title')}
      description={t('settings.appearance.language.description')}
    >
      <RadioButtons
        label={t('settings.appearance.language.title')}
        value={locale}
        onChange={(next) => {
          // The language goes to the provider first, then the page is told that something was
          // saved.
          setLocale(next);
          notifySaved();
        }}
        options={visibleLocalesFor().map((value) => ({ value, label: localeInfo(value)?.nativeName ?? value }))}
      />
    </SettingsSection>
  );
}
