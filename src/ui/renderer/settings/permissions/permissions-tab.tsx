import { useI18n } from '../../i18n-provider.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { RecentlyDeniedPanel } from './recently-denied-panel.tsx';

export default function PermissionsTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('permissionsTab.pageTitle')} description={t('permissionsTab.modeInChat')} />
      <SettingsSection anchor="permissions-recently-denied">
        <RecentlyDeniedPanel showEmpty />
      </SettingsSection>
    </>
  );
}
