/*
 * Turns the state of an application update into at most one pill. Nothing is drawn while idle;
 * otherwise the pill offers the next step, or shows progress where there is no step to take.
 */
import type { AppUpdateState } from '../../../contract/types/app.ts';
import { useI18n } from '../i18n-provider.tsx';
import { StatusPill } from './status-pill.tsx';

export interface AppUpdateBadgeProps {
  state: AppUpdateState;
  /**
   * While true, the main button and the skip button are both disabled, so that a second request
   * cannot be started from here.
   */
  inFlight?: boolean;
  onDownload?: (() => void) | undefined;
  onInstall?: (() => void) | undefined;
  onSkip?: (() => void) | undefined;
}

export function AppUpdateBadge({ state, inFlight = false, onDownload, onInstall, onSkip }: AppUpdateBadgeProps) {
  const { t } = useI18n();
  // Has to come before version is read, since the idle state carries none.
  if (state.kind === 'idle') return null;
  const { version } = state;
  // Stays undefined without onSkip, and the pill then has no second button.
  const skip = onSkip && {
    icon: 'close' as const,
    title: t('mainToolbar.skipUpdateTitle', { version }),
    ariaLabel: t('mainToolbar.skipUpdateAriaLabel', { version }),
    testId: 'app-update-skip',
    disabled: inFlight,
    onClick: onSkip,
  };
  switch (state.kind) {
    case 'available':
      return (
        <StatusPill
          tone="info"
          icon="download"
          label={`v${version}`}
          title={t('mainToolbar.updateAvailableTitle', { version })}
          ariaLabel={t('mainToolbar.updateDownloadAriaLabel', { version })}
          testId="app-update-badge-available"
          disabled={inFlight}
          onClick={onDownload}
          secondaryAction={skip}
        />
      );
    // Neither a click handler nor a skip action is given here: with a percent of 42 the pill reads
    // "42%" and is disabled until another state arrives.
    case 'downloading': {
      const { percent } = state;
      return (
        <StatusPill
          tone="muted"
          icon="loader"
          busy
          disabled
          label={`${percent}%`}
          title={t('mainToolbar.downloadingTitle', { version, percent })}
          ariaLabel={t('mainToolbar.downloadingAriaLabel', { percent })}
          testId="app-update-badge-downloading"
        />
      );
    }
    case 'downloaded':
      return (
        <StatusPill
          tone="success"
          icon="restore"
          label={t('mainToolbar.applyUpdate')}
          title={t('mainToolbar.downloadedTitle', { version })}
          ariaLabel={t('mainToolbar.updateInstallAriaLabel', { version })}
          testId="app-update-badge-downloaded"
          disabled={inFlight}
          onClick={onInstall}
          secondaryAction={skip}
        />
      );
  }
}
