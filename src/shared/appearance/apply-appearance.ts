/*
 * Puts an appearance record onto a page's root element as attributes and style properties.
 * applyAppearance picks the scheme for the mode, writes its colours, then the interface font, the
 * code font and the glass tint, and returns the resolved theme. Properties stay on the element
 * between calls, so a value that no longer applies has to be overwritten or removed.
 */
import {
  type Appearance,
  type AppearanceFont,
  DEFAULT_GLASS_TINT,
  DEFAULT_TERMINAL_FONT,
  FONT_SIZE_SCALE_DEFAULT,
  glassTintAlpha,
} from '../appearance.ts';
import { STATIC_DESIGN_TOKENS } from './design-tokens.ts';
import { fontFamilies } from './font-family.ts';
import { type ResolvedTheme, resolveTheme } from './resolve-theme.ts';
import { requireScheme, type Scheme } from './schemes.ts';

// Writes the look onto the root element, where the stylesheet reads it. The bridge does this before the page's first
// paint and the page does it again on every change, so both use this module.
export interface ThemedDocument {
  /**
   * Names just the few members used here, so any object of this shape will do in place of a full
   * DOM document.
   */
  readonly documentElement: {
    setAttribute(name: string, value: string): void;
    readonly style: { setProperty(name: string, value: string): void; removeProperty(name: string): unknown };
  };
  readonly defaultView?: { matchMedia?(query: string): { readonly matches: boolean } } | null;
}

const GENERIC_FAMILIES = new Set([
  'serif',
  'sans-serif',
  'monospace',
  'cursive',
  'fantasy',
  'system-ui',
  'ui-serif',
  'ui-sans-serif',
  'ui-monospace',
  'ui-rounded',
  'math',
  'emoji',
  'fangsong',
]);

/**
 * Where the page has no window or no matchMedia the answer is false, and the mode "system" then
 * shows the light scheme.
 */
function systemPrefersDark(document: ThemedDocument): boolean {
  return document.defaultView?.matchMedia?.('(prefers-color-scheme: dark)').matches ?? false;
}

export function resolveAppearanceScheme(
  { mode, darkScheme, lightScheme }: Pick<Appearance, 'mode' | 'darkScheme' | 'lightScheme'>,
  prefersDark: boolean,
): Scheme {
  const dark = mode === 'dark' || (mode === 'system' && prefersDark);
  const scheme = requireScheme(dark ? darkScheme : lightScheme);
  // Catches an id from the wrong list that got past the types, such as a light scheme stored as
  // darkScheme. It throws before anything is written.
  if (scheme.shell !== (dark ? 'dark' : 'light')) throw new Error(`Color scheme does not match mode: ${scheme.id}`);
  return scheme;
}

export function applySchemeColors(scheme: Scheme, document: ThemedDocument): ResolvedTheme {
  const theme = resolveTheme(scheme); // before the first write: a scheme that fails leaves the old look whole
  const root = document.documentElement;
  root.setAttribute('data-scheme', theme.id);
  root.setAttribute('data-shell', theme.shell);
  root.style.setProperty('color-scheme', theme.shell);
  // The prefix completes each name: a token "background" is written as "--background", while the
  // static tokens are written under their names unchanged.
  const write = (prefix: string, values: object) => {
    for (const [name, value] of Object.entries(values)) root.style.setProperty(prefix + name, value);
  };
  write('', STATIC_DESIGN_TOKENS);
  write('--', theme.tokens);
  write('--', theme.surfaces);
  write('--glass-', theme.glassStatus);
  return theme;
}

export function applyUiFont(font: AppearanceFont | undefined, document: ThemedDocument): void {
  const { style } = document.documentElement;
  // "system" and no family both remove the property; otherwise the font of an earlier call would
  // stay in force.
  if (font?.family && font.family !== 'system') style.setProperty('--qor-font-family', font.family);
  else style.removeProperty('--qor-font-family');
  style.setProperty('--qor-font-size-scale', String(font?.sizeScale ?? FONT_SIZE_SCALE_DEFAULT));
}

export function applyAppearance(
  appearance: Appearance,
  document: ThemedDocument,
  prefersDark = systemPrefersDark(document),
): ResolvedTheme {
  // The scheme goes first because it is the step that can throw; the font and tint are then left
  // as they were.
  const theme = applySchemeColors(resolveAppearanceScheme(appearance, prefersDark), document);
  applyUiFont(appearance.font, document);
  const { style } = document.documentElement;
  style.setProperty('--font-mono', codeFont(appearance.terminalFont.family));
  style.setProperty('--glass-tint-alpha', String(glassTintAlpha(appearance.glassTint ?? DEFAULT_GLASS_TINT)));
  return theme;
}

// Columns must line up even where none of the chosen fonts is installed.
function codeFont(chosen: string): string {
  // An empty family means the default list. "Menlo, Consolas" gets ", monospace" added, while
  // "Menlo, monospace" stays as it is. A quoted "monospace" keeps its quotes in the split list, so
  // it doesn't count as generic.
  const list = chosen || DEFAULT_TERMINAL_FONT.family;
  const endsSafely = fontFamilies(list).some((family) => GENERIC_FAMILIES.has(family.toLowerCase()));
  return endsSafely ? list : `${list}, monospace`;
}
