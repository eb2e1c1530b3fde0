/*
 * Stacks the permission settings under one page header, in a fixed order. The component keeps no
 * state and hands no data from one section to another, so loading, saving and showing errors
 * happen inside the sections. The panel of refused calls brings no settings section of its own,
 * which is why it is wrapped in one here to get an anchor. It is also told to show itself when its
 * list is empty, so that the section is never blank.
 */
import { useI18n } from '../../i18n-provider.tsx';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { FoldersSection } from './folders-section.tsx';
import { HomeTrustSection } from './home-trust-section.tsx';
import { JudgeSection } from './judge-section.tsx';
import { ModeSection } from './mode-section.tsx';
import { NetworkSection } from './network-section.tsx';
import { RecentlyDeniedPanel } from './recently-denied-panel.tsx';
import { RememberedSection } from './remembered-section.tsx';
import { RulesSection } from './rules-section.tsx';
import { SandboxSection } from './sandbox-section.tsx';
import { UpstreamProxySection } from './upstream-proxy-section.tsx';
import { WorkBoardApprovalSurfaceSection } from './work-board-approvals-section.tsx';

/** What agents may do, from the most often changed down to what few people touch. */
export default function PermissionsTab() {
  const { t } = useI18n();
  return (
    <>
      <SettingsPageHeader title={t('permissionsTab.pageTitle')} description={t('permissionsTab.pageDescription')} />
      <HomeTrustSection />
      <ModeSection />
      <SettingsSection anchor="permissions-recently-denied">
        <RecentlyDeniedPanel showEmpty />
      </SettingsSection>
      <FoldersSection />
      <SandboxSection />
      <NetworkSection />
      <UpstreamProxySection />
      <RememberedSection />
      <RulesSection />
      <JudgeSection />
      <WorkBoardApprovalSurfaceSection />
    </>
  );
}
