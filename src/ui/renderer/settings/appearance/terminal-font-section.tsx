/*
 * Lets the user choose the family, size and line height of the terminal font. Each control sends
 * its one field to a TerminalFontEditor, whose snapshot is what the controls show, so they move
 * before the save is done. Stored settings flow the other way, from useAppearance through an
 * effect into the editor's follow. A failed save appears as an alert above the controls.
 */
import { useEffect, useState, useSyncExternalStore } from 'react';
import { DEFAULT_TERMINAL_FONT, isTerminalFontSize, isTerminalLineHeight } from '../../../../shared/appearance.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { useWindowService } from '../../shell/window-services.ts';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useSettingsPage } from '../settings-page.ts';
import { FontStackInput } from './font-stack-input.tsx';
import { Stepper } from './stepper.tsx';
import { TerminalFontEditor } from './terminal-font-editor.ts';
import { useAppearance } from './use-appearance.ts';

/**
 * A preset is recognised by comparing its whole family text with the font in use, so a changed
 * quote or space here turns a stored preset into a custom font.
 */
const PRESETS = [
  { value: 'system', labelKey: 'appearanceTab.codeFontSystem', family: DEFAULT_TERMINAL_FONT.family },
  { value: 'jetbrains', labelKey: 'appearanceTab.codeFontJetBrains', family: '"JetBrains Mono", monospace' },
  { value: 'fira', labelKey: 'appearanceTab.codeFontFira', family: '"Fira Code", monospace' },
  { value: 'd2', labelKey: 'appearanceTab.codeFontD2', family: '"D2Coding", monospace' },
];

export function TerminalFontSection() {
  const { t } = useI18n();
  const api = useWindowService('api');
  const { notifySaved } = useSettingsPage();
  const { appearance } = useAppearance();
  // Made once and kept for as long as the section is mounted. A new editor on each render would
  // forget the saves under way and the font shown ahead of them.
  const [editor] = useState(() => new TerminalFontEditor(api, appearance.terminalFont, () => notifySaved()));
  const { font, failed } = useSyncExternalStore(editor.subscribe, editor.getSnapshot);
  // Runs after the render, since follow may fire the store that this component reads.
  useEffect(() => editor.follow(appearance.terminalFont), [editor, appearance.terminalFont]);
  // Undefined for a family typed by hand. No radio button is then chosen, and the text field shows
  // the family instead of staying empty.
  const preset = PRESETS.find(({ family }) => family === font.family);
  // An emptied text field commits the default family, which is also that of the system preset, so
  // the choice returns there.
  return (
    <SettingsSection
      anchor="appearance-terminal"
      title={t('appearanceTab.terminalTitle')}
      description={t('appearanceTab.terminalDescription')}
    >
      {failed && (
        <p role="alert" className="text-destructive">
          {t('appearanceTab.fontSaveFailed')}
        </p>
      )}
      <SettingRow label={t('appearanceTab.terminalFamily')}>
        <RadioButtons
          label={t('appearanceTab.terminalFamily')}
          value={preset?.value}
          onChange={(value) => void editor.change({ family: PRESETS.find((row) => row.value === value)!.family })}
          options={PRESETS.map(({ value, labelKey, family }) => ({
            value,
            label: t(labelKey),
            style: { fontFamily: family },
          }))}
        />
      </SettingRow>
      <FontStackInput
        value={preset ? '' : font.family}
        label={t('appearanceTab.codeFontCustomAriaLabel')}
        onCommit={(family) => void editor.change({ family: family || DEFAULT_TERMINAL_FONT.family })}
      />
      <Stepper
        label={t('appearanceTab.terminalSize')}
        value={font.size}
        step={1}
        format={(size) => `${size}px`}
        isValid={isTerminalFontSize}
        onChange={(size) => void editor.change({ size })}
      />
      <Stepper
        label={t('appearanceTab.terminalLineHeight')}
        value={font.lineHeight}
        step={0.1}
        format={(height) => height.toFixed(1)}
        isValid={isTerminalLineHeight}
        onChange={(lineHeight) => void editor.change({ lineHeight })}
      />
    </SettingsSection>
  );
}
