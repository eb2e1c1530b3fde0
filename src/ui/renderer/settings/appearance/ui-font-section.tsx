/*
 * Lets the user set the interface font, its size scale and the zoom. The values shown come
 * straight from useAppearance, without a copy held here, so a choice appears when the appearance
 * itself changes. The installed fonts come from a store of their own and can arrive after the
 * first render.
 */
import { useSyncExternalStore } from 'react';
import {
  type AppearanceFont,
  FONT_SIZE_SCALE_DEFAULT,
  FONT_SIZE_SCALE_VALUES,
  type FontSizeScale,
} from '../../../../shared/appearance.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { ZoomControls } from '../../toolbar/zoom-controls.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { FontStackInput } from './font-stack-input.tsx';
import { installedFonts, onInstalledFonts } from './installed-fonts.ts';
import { useAppearance } from './use-appearance.ts';

/** The font of everything but code. */
export function UiFontSection() {
  const { t } = useI18n();
  const { appearance, save } = useAppearance();
  const installed = useSyncExternalStore(onInstalledFonts, installedFonts);
  // A look without a font, or with just one of the two fields, falls back to the system font and
  // the default scale.
  const { family = 'system', sizeScale = FONT_SIZE_SCALE_DEFAULT } = appearance.font ?? {};
  // Sends the whole font and not just the new field: with family X stored, choosing scale 1 saves
  // X together with 1.
  const change = (font: AppearanceFont) => void save({ font: { ...appearance.font, ...font } });
  // The families that a radio button can stand for. Any other one is shown in the text field.
  const known = ['system', ...installed.map(({ stack }) => stack)];
  // The Record type asks for a label for each scale, so a new scale without one does not compile.
  const sizeLabels: Record<FontSizeScale, string> = {
    0.75: t('appearanceTab.sizeSmall'),
    0.875: t('appearanceTab.sizeNormal'),
    1: t('appearanceTab.sizeLarge'),
    1.125: t('appearanceTab.sizeLargest'),
  };
  // The row of families is left out when system would be its single option and is already in use.
  // With another family in use it stays, as a way back to system; emptying the text field leads
  // there too.
  return (
    <SettingsSection anchor="appearance-font" title={t('appearanceTab.fontSectionTitle')}>
      <SettingRow label={t('appearanceTab.fontSize')}>
        <RadioButtons
          label={t('appearanceTab.fontSize')}
          value={sizeScale}
          onChange={(value) => change({ sizeScale: value })}
          options={FONT_SIZE_SCALE_VALUES.map((value) => ({ value, label: sizeLabels[value] }))}
        />
      </SettingRow>
      {(installed.length > 0 || family !== 'system') && (
        <SettingRow label={t('appearanceTab.fontFamily')}>
          <RadioButtons
            label={t('appearanceTab.fontFamily')}
            value={family}
            onChange={(value) => change({ family: value })}
            options={[
              { value: 'system', label: t('appearanceTab.fontSystem') },
              ...installed.map(({ family: name, stack }) => ({
                value: stack,
                label: name,
                style: { fontFamily: stack },
              })),
            ]}
          />
        </SettingRow>
      )}
      <FontStackInput
        value={known.includes(family) ? '' : family}
        label={t('appearanceTab.fontFamilyCustomAriaLabel')}
        onCommit={(stack) => change({ family: stack || 'system' })}
      />
      <SettingRow label={t('appearanceTab.zoom')} hint={t('appearanceTab.zoomHint')}>
        <ZoomControls />
      </SettingRow>
    </SettingsSection>
  );
}
