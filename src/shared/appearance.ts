/*
 * Defines the appearance record with its allowed values and defaults, and repairs whatever was
 * stored into a complete record. normalizeAppearance never rejects its input: each member is
 * checked by one of the small guards, and a bad one falls back to its default, in some cases with
 * a warning. The guards are built from the same lists and limits that are exported here, so a new
 * scheme or a wider range needs a change in one place. The zoom and tint helpers turn the stored
 * numbers into the ones used for drawing.
 */
import { DEFAULT_LOCALE, type Locale, normalizeLocale } from '../i18n/locale.ts';
import { isValidFontFamilyOverride } from './appearance/font-family.ts';

// How the user wants the windows to look. The settings keep this record, every page draws from it, and both check it
// with the same rules.
export { isValidFontFamilyOverride };

export const APPEARANCE_MODES = ['system', 'dark', 'light'] as const;
export const DARK_SCHEME_IDS = [
  'github-dark',
  'gruvbox-dark',
  'catppuccin-mocha',
  'tokyo-night',
  'nord',
  'solarized-dark',
] as const;
export const LIGHT_SCHEME_IDS = [
  'github-light',
  'gruvbox-light',
  'catppuccin-latte',
  'one-light',
  'solarized-light',
  'tokyo-night-day',
] as const;
export const FONT_SIZE_SCALE_VALUES = [0.75, 0.875, 1, 1.125] as const;
export const FONT_SIZE_SCALE_DEFAULT = 0.875;
export const MIN_ZOOM_LEVEL = -8;
export const MAX_ZOOM_LEVEL = 8;
export const GLASS_TINT_MIN = 0;
export const GLASS_TINT_MAX = 100;
export const DEFAULT_GLASS_TINT = 40;

export type AppearanceMode = (typeof APPEARANCE_MODES)[number];
export type DarkSchemeId = (typeof DARK_SCHEME_IDS)[number];
export type LightSchemeId = (typeof LIGHT_SCHEME_IDS)[number];
export type SchemeId = DarkSchemeId | LightSchemeId;
export type FontSizeScale = (typeof FONT_SIZE_SCALE_VALUES)[number];

export interface TerminalFont {
  family: string;
  size: number;
  lineHeight: number;
}

export interface AppearanceFont {
  family?: string;
  sizeScale?: FontSizeScale;
}

export interface Appearance {
  schemaVersion: 3;
  mode: AppearanceMode;
  darkScheme: DarkSchemeId;
  lightScheme: LightSchemeId;
  terminalFont: TerminalFont;
  language: Locale;
  zoomLevel: number;
  /**
   * Left out when the user chose nothing valid, so a reader must supply the fallback itself; the
   * same holds for glassTint.
   */
  font?: AppearanceFont;
  glassTint?: number;
}

export const DEFAULT_TERMINAL_FONT: Readonly<TerminalFont> = Object.freeze({
  family: 'ui-monospace, SFMono-Regular, Menlo, Consolas, monospace',
  size: 12,
  lineHeight: 1.2,
});

export const DEFAULT_APPEARANCE: Readonly<Appearance> = Object.freeze({
  schemaVersion: 3,
  mode: 'system',
  darkScheme: 'github-dark',
  lightScheme: 'github-light',
  terminalFont: DEFAULT_TERMINAL_FONT,
  language: DEFAULT_LOCALE,
  zoomLevel: 0,
});

const among =
  <T>(values: readonly T[]) =>
  (value: unknown): value is T =>
    (values as readonly unknown[]).includes(value);
/**
 * Number.isFinite converts nothing, so the text "12" fails, as do NaN and the infinities. Both
 * ends of the range are allowed.
 */
const numberWithin =
  (min: number, max: number) =>
  (value: unknown): value is number =>
    Number.isFinite(value) && (value as number) >= min && (value as number) <= max;
/**
 * Fractions are refused, not rounded: a zoom level of 2.5 is invalid.
 */
const wholeWithin =
  (min: number, max: number) =>
  (value: unknown): value is number =>
    Number.isInteger(value) && (value as number) >= min && (value as number) <= max;

export const isAppearanceMode = among(APPEARANCE_MODES);
export const isDarkSchemeId = among(DARK_SCHEME_IDS);
export const isLightSchemeId = among(LIGHT_SCHEME_IDS);
export const isFontSizeScale = among(FONT_SIZE_SCALE_VALUES);
export const isTerminalFontSize = numberWithin(8, 32);
export const isTerminalLineHeight = numberWithin(1, 2);
export const isGlassTint = wholeWithin(GLASS_TINT_MIN, GLASS_TINT_MAX);
export const isZoomLevel = wholeWithin(MIN_ZOOM_LEVEL, MAX_ZOOM_LEVEL);

export function normalizeZoomLevel(value: unknown): number {
  return isZoomLevel(value) ? value : 0;
}

/**
 * Each level multiplies the size by 1.2, so level 2 gives about 1.44 and level -1 about 0.83.
 */
export function zoomLevelToZoomFactor(level: unknown): number {
  return 1.2 ** normalizeZoomLevel(level);
}

export type ZoomCommand = 'in' | 'out' | 'reset';

/**
 * A step beyond either end stays there: "in" at 8 gives 8. An invalid level counts as 0 first, so
 * "in" from 99 gives 1.
 */
export function nextZoomLevel(level: unknown, command: ZoomCommand): number {
  if (command === 'reset') return 0;
  const next = normalizeZoomLevel(level) + (command === 'in' ? 1 : -1);
  return Math.min(MAX_ZOOM_LEVEL, Math.max(MIN_ZOOM_LEVEL, next));
}

/**
 * A tint of 40 becomes 0.4; one of 150 is held at 100 and becomes 1.
 */
export function glassTintAlpha(tint: number): number {
  return Math.min(GLASS_TINT_MAX, Math.max(GLASS_TINT_MIN, tint)) / 100;
}

type AppearanceField = 'schemaVersion' | 'zoomLevel' | 'mode' | 'darkScheme' | 'lightScheme' | 'glassTint';
const warnOnConsole = (field: AppearanceField) => console.warn(`Invalid appearance setting: ${field}`);

/**
 * A list or null reads as an empty record, so members can be looked up without a check each time.
 */
const recordOf = (value: unknown): Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Record<string, unknown>) : {};

export function normalizeAppearance(
  input: unknown,
  warn: (field: AppearanceField) => void = warnOnConsole,
): Appearance {
  const stored = recordOf(input);
  // The terminal font needs its own copy: the default is shared and frozen, and writing to it
  // below would throw.
  const result: Appearance = {
    ...DEFAULT_APPEARANCE,
    terminalFont: { ...DEFAULT_TERMINAL_FONT },
    language: normalizeLocale(stored.language),
    zoomLevel: normalizeZoomLevel(stored.zoomLevel),
  };
  // An absent member is merely unset and stays silent; only a present but invalid one is reported.
  if (stored.zoomLevel !== undefined && !isZoomLevel(stored.zoomLevel)) warn('zoomLevel');
  const font = normalizeAppearanceFont(stored.font);
  if (font) result.font = font;

  // A version 2 record keeps its language, zoom level and interface font, all read above. Its
  // scheme ids, terminal font and glass tint are ignored, so this must return before they are
  // read.
  if (stored.schemaVersion === 2) {
    // Its colours came in bundles that are gone; two of them were light.
    if (stored.bundleId === 'moonstone' || stored.bundleId === 'gallery') result.mode = 'light';
    return result;
  }
  // Another version is reported but still read member by member. Passing undefined, which means no
  // record at all, gives the defaults without a warning.
  if (input !== undefined && stored.schemaVersion !== 3) warn('schemaVersion');

  // Leaves the default in place unless the stored value passes. Tying the guard to the field's
  // type stops a dark scheme's guard from being used for the light one.
  const take = <Field extends 'mode' | 'darkScheme' | 'lightScheme' | 'glassTint'>(
    field: Field,
    valid: (value: unknown) => value is NonNullable<Appearance[Field]>,
  ) => {
    const value = stored[field];
    if (valid(value)) result[field] = value;
    else if (value !== undefined) warn(field);
  };
  take('mode', isAppearanceMode);
  take('darkScheme', isDarkSchemeId);
  take('lightScheme', isLightSchemeId);

  // The three members stand alone, so a bad size doesn't cost the user a valid family.
  const terminal = recordOf(stored.terminalFont);
  if (isValidFontFamilyOverride(terminal.family)) result.terminalFont.family = terminal.family;
  if (isTerminalFontSize(terminal.size)) result.terminalFont.size = terminal.size;
  if (isTerminalLineHeight(terminal.lineHeight)) result.terminalFont.lineHeight = terminal.lineHeight;

  take('glassTint', isGlassTint);
  return result;
}

/**
 * Gives undefined when nothing valid remains, so the caller adds no empty font member.
 */
export function normalizeAppearanceFont(input: unknown): AppearanceFont | undefined {
  const stored = recordOf(input);
  const font: AppearanceFont = {};
  // "system" is tested by itself because it is a choice of its own, which applyUiFont treats as no
  // override.
  if (stored.family === 'system' || isValidFontFamilyOverride(stored.family)) font.family = stored.family;
  const sizeScale = stored.sizeScale === 1.25 ? 1.125 : stored.sizeScale; // 1.25 is no longer offered
  if (isFontSizeScale(sizeScale)) font.sizeScale = sizeScale;
  return Object.keys(font).length > 0 ? font : undefined;
}
