/*
 * Draws the settings for documents: the way they are opened and a card for the engine. The open
 * mode is read and saved through the shared section hook. The card follows the engine's phase and
 * offers one action at a time: cancelling during work, removing when ready, installing in other
 * known phases.
 */
import { DOCUMENT_OPEN_MODES, isDocumentOpenMode } from '../../../../shared/settings/choices.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { formatBytes } from '../../kit/format-bytes.ts';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSectionSettings } from '../blocks/use-section-settings.ts';
import { isInProgress, useDocumentEngine } from './document-engine-status.ts';

export function DocumentsSection() {
  const { t } = useI18n();
  const { value, disabled, failed, save } = useSectionSettings(({ documents }) => {
    // A mode without an option of its own is refused here, before it can reach the radio buttons
    // or the key of the hint.
    if (!isDocumentOpenMode(documents?.openMode)) throw new Error('an open mode that nobody knows');
    return documents.openMode;
  });
  // While no value is there, 'direct' stands in for both the choice and its hint. This is display
  // only: a save happens when the user picks something.
  return (
    <SettingsSection
      anchor="chat-documents"
      title={t('documentSettings.title')}
      description={t('documentSettings.description')}
    >
      <DocumentEngineCard />
      <SettingRow label={t('documentSettings.openMode')} hint={t(`documentSettings.${value ?? 'direct'}Hint`)}>
        <RadioButtons
          label={t('documentSettings.openMode')}
          value={value ?? 'direct'}
          disabled={disabled}
          onChange={(openMode) => void save({ documents: { openMode } })}
          options={DOCUMENT_OPEN_MODES.map((mode) => ({ value: mode, label: t(`documentSettings.${mode}`) }))}
        />
      </SettingRow>
      {failed && <ErrorLine>{t('documentSettings.saveFailed')}</ErrorLine>}
    </SettingsSection>
  );
}

/** Office documents are drawn by a program of their own, which the user may have installed. */
function DocumentEngineCard() {
  const { t } = useI18n();
  const { view, act } = useDocumentEngine(useWindowService('api'));
  const phase = view?.phase;
  // There is no view before the first answer, so the card appears only once something is known.
  if (!view || phase === 'unsupported') return null;
  const progress = isInProgress(phase);
  // A byte count that is missing or 0 is filtered out together with its separator, so only the
  // working text remains. A view without a phase reads as unavailable and gets no button below.
  const status = progress
    ? [t('documentSettings.engineWorking'), view.downloadedBytes && formatBytes(view.downloadedBytes)]
        .filter(Boolean)
        .join(' · ')
    : phase === 'ready'
      ? t('documentSettings.engineReady')
      : phase
        ? t('documentSettings.engineAbsent')
        : t('documentSettings.engineUnavailable');
  // Without a phase the hint already says that the engine is unavailable, so no second line is
  // added. The check for undefined is also what permits `view.error!` further down.
  const hasFailed = phase !== undefined && view.error !== undefined && view.error !== 'cancelled';
  return (
    <div>
      <SettingRow label={t('documentSettings.engine')} hint={status}>
        {progress ? (
          <Button size="sm" variant="outline" disabled={phase === 'cancelling'} onClick={() => void act('cancel')}>
            {t('common.cancel')}
          </Button>
        ) : phase === 'ready' ? (
          <Button size="sm" variant="outline" onClick={() => void act('uninstall')}>
            {t('documentSettings.engineRemove')}
          </Button>
        ) : (
          phase && (
            <Button size="sm" variant="outline" onClick={() => void act('install')}>
              {t('documentSettings.engineInstall')}
            </Button>
          )
        )}
      </SettingRow>
      {hasFailed && <ErrorLine>{t('documentSettings.engineFailed', { code: view.error! })}</ErrorLine>}
    </div>
  );
}
