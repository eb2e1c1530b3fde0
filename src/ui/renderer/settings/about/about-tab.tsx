/*
 * Shows which app, system and components are running, how secrets are kept and where the user's
 * data lies. The facts are asked once for each api when the tab appears and are held in one state.
 * Until they arrive that state is undefined, and the rows show a loading text in their place. The
 * row on secrets is left out until its value is known.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { AppInfo } from '../../../../contract/types/app.ts';
import { useCopyToClipboard } from '../../hooks/use-copy-to-clipboard.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { SettingsPageHeader } from '../blocks/page.tsx';
import { SettingsSection } from '../blocks/section.tsx';

/**
 * A platform that is not listed is shown by its raw name: 'darwin' on 'arm64' reads 'macOS ·
 * arm64', while 'freebsd' would stay 'freebsd'.
 */
const PLATFORMS: Readonly<Record<string, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

/**
 * Holds message keys, not texts, so that the words follow the language in use when the row is
 * drawn.
 */
const SECRET_PROTECTIONS = {
  keyring: 'generalTab.secretsInKeyring',
  'file-permissions': 'generalTab.secretsInFile',
  unavailable: 'generalTab.secretsUnavailable',
} as const;

export default function AboutTab() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { copied, copy } = useCopyToClipboard();
  const [info, setInfo] = useState<AppInfo>();
  useEffect(() => {
    // Turned off when the tab goes away or the api changes, so that a late answer no longer sets
    // the state.
    let wanted = true;
    // An answer without a version is not an AppInfo and is passed over. A rejected call is only
    // logged, and info stays undefined.
    api.getAppInfo().then(
      (answer) => wanted && 'version' in answer && setInfo(answer),
      (error: unknown) => console.warn('[qor] the versions are not known:', error),
    );
    return () => void (wanted = false);
  }, [api]);
  const loading = t('generalTab.loading');
  // Stays undefined as long as info does, which is why the list below falls back to the loading
  // text. A component without a version gets a dash.
  const components = info && [
    ['Qor Desktop', info.shellVersion],
    ['Node.js', info.runtimeVersion],
    ['Chromium', info.engineVersion],
    ['V8', info.scriptEngineVersion],
  ];
  // The copy button is disabled until info is there, and its click handler relies on that when it
  // reads the path without a check.
  return (
    <>
      <SettingsPageHeader title={t('settingsContent.tabAbout')} description={t('generalTab.systemInfoDescription')} />
      <SettingsSection anchor="about-system-info" title={t('generalTab.systemInfoTitle')}>
        <dl className="flex flex-col gap-3" data-selectable>
          <Fact name={t('generalTab.osLabel')}>
            {info ? `${PLATFORMS[info.platform] ?? info.platform} · ${info.arch}` : loading}
          </Fact>
          <Fact name={t('generalTab.appVersionLabel')}>{info ? `v${info.version}` : loading}</Fact>
          <Fact name={t('generalTab.techStackLabel')}>
            {components?.map(([name, version]) => (
              <span key={name} className="block">
                {name} <span className="text-muted-foreground">{version ? `v${version}` : '—'}</span>
              </span>
            )) ?? loading}
          </Fact>
          {info?.secretProtection && (
            <Fact name={t('generalTab.secretProtectionLabel')}>{t(SECRET_PROTECTIONS[info.secretProtection])}</Fact>
          )}
          <Fact name={t('generalTab.dataPathLabel')}>
            <span className="flex flex-wrap items-center gap-2">
              <code className="min-w-0 text-meta wrap-anywhere">{info?.userDataPath ?? loading}</code>
              <Button
                size="sm"
                variant="outline"
                disabled={!info}
                aria-label={t('generalTab.copyDataPathAriaLabel')}
                onClick={() => void copy(info!.userDataPath)}
              >
                {copied ? t('generalTab.copied') : t('generalTab.copyButton')}
              </Button>
            </span>
          </Fact>
        </dl>
      </SettingsSection>
    </>
  );
}

/**
 * A dt and dd pair inside one div, which HTML permits within a dl. The name keeps its width, and
 * the value takes the rest or wraps below it.
 */
const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="flex flex-wrap gap-x-6 gap-y-1">
    <dt className="w-32 shrink-0 text-muted-foreground">{name}</dt>
    <dd className="min-w-0 flex-1">{children}</dd>
  </div>
);
