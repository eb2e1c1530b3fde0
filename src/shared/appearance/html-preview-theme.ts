import { DEFAULT_APPEARANCE } from '../appearance.ts';
import { resolveTheme, THEME_SURFACE_NAMES, THEME_TOKEN_NAMES } from './resolve-theme.ts';
import { requireScheme } from './schemes.ts';
import { isRecord } from '../is-record.ts';

// A preview wears the colours of the window that opened it. They become part of a style sheet, so each must be the bare
// numbers of a colour.
const NAMES = [...THEME_TOKEN_NAMES, ...THEME_SURFACE_NAMES];
type Name = (typeof NAMES)[number];
export type PreviewThemeTokens = Readonly<Partial<Record<Name, string>>>;

const TRIPLE = /^[\d.]{1,9}(?:deg)? [\d.]{1,9}% [\d.]{1,9}%(?: \/ [\d.]{1,6}%?)?$/;

export function usablePreviewThemeTokens(tokens: unknown): PreviewThemeTokens {
  if (!isRecord(tokens)) return {};
  const usable = NAMES.filter((name) => Object.hasOwn(tokens, name) && TRIPLE.test(String(tokens[name])));
  return Object.fromEntries(usable.map((name) => [name, String(tokens[name])]));
}

export function buildHtmlPreviewThemeStyle(themeTokens: PreviewThemeTokens): string {
  const { tokens, surfaces } = resolveTheme(requireScheme(DEFAULT_APPEARANCE.lightScheme));
  const colors = { ...tokens, ...surfaces, ...themeTokens };
  const properties = NAMES.map((name) => `--${name}:${colors[name]};`).join('');
  // The colours are one or the other, whatever the system prefers: links and fields must fit them.
  const isDark = Number(/([\d.]+)%(?: \/|$)/.exec(colors.background)?.[1]) < 50;
  return (
    `<style id="qor-render-html-theme">:root{${properties}color-scheme:${isDark ? 'dark' : 'light'};}` +
    'html,body{min-height:100%;background:hsl(var(--background));color:hsl(var(--foreground));}' +
    'body{margin:0;font-family:system-ui,-apple-system,"Segoe UI",sans-serif;}</style>'
  );
}
