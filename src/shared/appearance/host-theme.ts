/*
 * Translates a resolved theme into the fixed set of colour names that plugin content sees. SOURCES
 * ties each public name to an interface token or surface, and hostThemeOf looks the values up
 * through it. When an interface token is renamed, only the right-hand side of SOURCES should
 * follow.
 */
import type { SchemeId } from '../appearance.ts';
import type { ResolvedTheme, ThemeSurfaceName, ThemeTokenName } from './resolve-theme.ts';
import type { SchemeShell } from './schemes.ts';

// The colours that plugin content is given, as whole CSS colours under names of their own: the interface's tokens may
// change with its design, these may not.
const SOURCES = {
  '--qor-bg': 'background',
  '--qor-fg': 'foreground',
  '--qor-card': 'card',
  '--qor-popover': 'popover',
  '--qor-muted': 'muted',
  '--qor-muted-fg': 'muted-foreground',
  '--qor-accent': 'accent',
  '--qor-border': 'border',
  '--qor-border-strong': 'border-strong',
  '--qor-primary': 'primary',
  '--qor-primary-fg': 'primary-foreground',
  '--qor-link': 'link-fg',
  '--qor-focus-ring': 'focus-ring',
  '--qor-code-bg': 'code-bg',
  '--qor-destructive': 'destructive',
  '--qor-warning': 'warning',
  '--qor-success': 'success',
  '--qor-info': 'info',
} as const satisfies Record<string, ThemeTokenName | ThemeSurfaceName>;

export type HostThemeTokenName = keyof typeof SOURCES;
/**
 * Taken from SOURCES, so the list and the type can't drift apart.
 */
export const HOST_THEME_TOKEN_NAMES = Object.keys(SOURCES) as HostThemeTokenName[];

export interface HostTheme {
  bundleId: SchemeId;
  shell: SchemeShell;
  tokens: Record<HostThemeTokenName, string>;
}

export function hostThemeOf({ id, shell, tokens, surfaces }: ResolvedTheme): HostTheme {
  const colors = { ...tokens, ...surfaces };
  // The theme holds bare numbers, so "210 20% 98%" becomes "hsl(210 20% 98%)", which plugin
  // content can use directly as a colour.
  const entries = HOST_THEME_TOKEN_NAMES.map((name) => [name, `hsl(${colors[SOURCES[name]]})`]);
  return { bundleId: id, shell, tokens: Object.fromEntries(entries) as HostTheme['tokens'] };
}
