/*
 * Lets the user choose between light, dark and system mode, and a colour scheme for each shade.
 * Everything shown comes from the current appearance, and each choice saves only its own field. A
 * light and a dark scheme are thus kept side by side, and changing the mode does not lose either.
 * The schemes are drawn as cards in their own colours.
 */
import type { CSSProperties } from 'react';
import { APPEARANCE_MODES, type DarkSchemeId, type LightSchemeId } from '../../../../shared/appearance.ts';
import { type Scheme, SCHEMES } from '../../../../shared/appearance/schemes.ts';
import { useI18n } from '../../i18n-provider.tsx';
import { RadioButtons } from '../blocks/radio-buttons.tsx';
import { SettingsSection } from '../blocks/section.tsx';
import { SettingRow } from '../blocks/setting-row.tsx';
import { useAppearance } from './use-appearance.ts';

export function SchemeSection() {
  const { t } = useI18n();
  const { appearance, save } = useAppearance();
  const { mode, darkScheme, lightScheme } = appearance;
  // Keyed by mode, so that the options can follow the order of APPEARANCE_MODES.
  const modeLabels = {
    system: t('appearanceTab.modeSystem'),
    light: t('appearanceTab.modeLight'),
    dark: t('appearanceTab.modeDark'),
  };
  // With 'system' both lists are shown, since either shade may come up. With 'light' or 'dark'
  // only the matching one is.
  return (
    <SettingsSection anchor="appearance-scheme" title={t('appearanceTab.schemeTitle')}>
      <SettingRow label={t('appearanceTab.mode')}>
        <RadioButtons
          label={t('appearanceTab.mode')}
          value={mode}
          onChange={(next) => void save({ mode: next })}
          options={APPEARANCE_MODES.map((value) => ({ value, label: modeLabels[value] }))}
        />
      </SettingRow>
      {mode !== 'dark' && (
        <SchemeChoice
          label={t('appearanceTab.lightSchemes')}
          shell="light"
          value={lightScheme}
          onChange={(id) => void save({ lightScheme: id as LightSchemeId })}
        />
      )}
      {mode !== 'light' && (
        <SchemeChoice
          label={t('appearanceTab.darkSchemes')}
          shell="dark"
          value={darkScheme}
          onChange={(id) => void save({ darkScheme: id as DarkSchemeId })}
        />
      )}
    </SettingsSection>
  );
}

interface SchemeChoiceProps {
  label: string;
  shell: Scheme['shell'];
  value: string;
  /**
   * Gives back a plain string. The callers narrow it to a light or dark id, which holds because
   * only schemes of the given shell are offered.
   */
  onChange: (id: string) => void;
}

/**
 * Filters the shared list by shell, so a scheme added to SCHEMES turns up here by itself. The name
 * stays the label, while the swatch is what the card shows.
 */
function SchemeChoice({ label, shell, value, onChange }: SchemeChoiceProps) {
  return (
    <div className="flex flex-col gap-1.5">
      <p className="text-ui font-medium">{label}</p>
      <RadioButtons
        look="cards"
        label={label}
        value={value}
        onChange={onChange}
        options={SCHEMES.filter((scheme) => scheme.shell === shell).map((scheme) => ({
          value: scheme.id as string,
          label: scheme.name,
          content: <Swatch scheme={scheme} />,
        }))}
      />
    </div>
  );
}

/** A few words in the scheme's own colours. */
function Swatch({ scheme: { name, terminal } }: { scheme: Scheme }) {
  // Typed as keys of the terminal palette, so a colour name that the palette lacks does not
  // compile.
  const dots: (keyof typeof terminal)[] = ['red', 'yellow', 'green', 'blue', 'magenta'];
  // Set as inline styles because the colours belong to the scheme on the card, not to the one now
  // in use.
  const ground: CSSProperties = { background: terminal.background, color: terminal.foreground };
  return (
    <span className="flex h-full flex-col gap-2 rounded-control p-2.5 text-left" style={ground}>
      <span className="truncate">{name}</span>
      <span className="flex gap-1">
        {dots.map((color) => (
          <span key={color} className="size-2 rounded-full" style={{ background: terminal[color] }} />
        ))}
      </span>
    </span>
  );
}
