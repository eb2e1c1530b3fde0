/*
 * Draws a row for each accessibility signal, with a choice of its mode and a button to hear it.
 * The section reads the modes from the settings and saves a change as a patch of one key. A row
 * keeps no mode of its own, so what it shows follows the settings; it remembers only whether its
 * last preview failed.
 */
import { useId, useState } from 'react';
import {
  ACCESSIBILITY_SIGNAL_MODES,
  type AccessibilitySignalMode,
  isAccessibilitySignalMode,
} from '../../../../shared/settings/system.ts';
import { type AccessibilitySignalId, signalModesOf } from '../../accessibility/accessibility-signals.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { Button } from '../../kit/button.tsx';
import { NativeSelect, NativeSelectOption } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { ErrorLine } from '../blocks/error-line.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSectionSettings } from '../blocks/use-section-settings.ts';

/**
 * Pairs the name of a signal with its key in the system settings: the mode read as
 * `modes.turnFinished` is saved as `system.signalTurnFinished`.
 */
const SIGNALS = [
  ['turnFinished', 'signalTurnFinished'],
  ['approvalNeeded', 'signalApprovalNeeded'],
  ['turnFailed', 'signalTurnFailed'],
] as const;

export function SignalsSection() {
  const { t } = useI18n();
  // One hook serves all the rows, so they are disabled together and share a single line about a
  // failed save.
  const { value: modes, disabled, failed, save } = useSectionSettings(signalModesOf);
  return (
    <SettingsSection
      anchor="chat-signals"
      title={t('accessibilitySignals.title')}
      description={t('accessibilitySignals.description')}
    >
      {SIGNALS.map(([signal, key]) => (
        <SignalRow
          key={signal}
          signal={signal}
          mode={modes?.[signal]}
          disabled={disabled}
          onChange={(mode) => void save({ system: { [key]: mode } })}
        />
      ))}
      {failed && <ErrorLine>{t('accessibilitySignals.saveFailed')}</ErrorLine>}
    </SettingsSection>
  );
}

interface SignalRowProps {
  signal: AccessibilitySignalId;
  /**
   * Undefined while the mode is not known; the select then gets an extra empty option to show.
   */
  mode: AccessibilitySignalMode | undefined;
  disabled: boolean;
  onChange: (mode: AccessibilitySignalMode) => void;
}

function SignalRow({ signal, mode, disabled, onChange }: SignalRowProps) {
  const { t } = useI18n();
  // Ties the label of the row to the select, which is nested too deep to be found otherwise.
  const id = useId();
  const player = useWindowService('accessibilitySignals');
  const [playFailed, setPlayFailed] = useState(false);
  const label = t(`accessibilitySignals.${signal}`);
  const play = () => {
    // Clears the line of an earlier failure, so that it does not stay beside a preview that works.
    setPlayFailed(false);
    // Only the signal is handed over, not the chosen mode, and the button does not heed
    // `disabled`: a preview can be asked for whatever the select shows.
    player.preview(signal).catch(() => setPlayFailed(true));
  };
  // The empty option goes as soon as a mode is known. The guard in the select's handler narrows
  // its plain string to a mode, and a value that it rejects is dropped without a save.
  return (
    <div>
      <SettingRow label={label} hint={t(`accessibilitySignals.${signal}Hint`)} htmlFor={id}>
        <div className="flex items-center gap-1">
          <NativeSelect
            id={id}
            disabled={disabled}
            value={mode ?? ''}
            onChange={({ target }) => isAccessibilitySignalMode(target.value) && onChange(target.value)}
          >
            {!mode && <NativeSelectOption value="" />}
            {ACCESSIBILITY_SIGNAL_MODES.map((value) => (
              <NativeSelectOption key={value} value={value}>
                {t(`accessibilitySignals.mode.${value}`)}
              </NativeSelectOption>
            ))}
          </NativeSelect>
          <Button
            variant="ghost"
            className="size-8! px-0!"
            title={t('accessibilitySignals.play')}
            aria-label={t('accessibilitySignals.playAriaLabel', { label })}
            onClick={play}
          >
            <Icon name="play" />
          </Button>
        </div>
      </SettingRow>
      {playFailed && <ErrorLine>{t('accessibilitySignals.playFailed')}</ErrorLine>}
    </div>
  );
}
