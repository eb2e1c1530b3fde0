/*
 * Derives a complete set of interface colours from one scheme and returns them as hsl() triples.
 * The surfaces are mixed first, because the searches for text, line and status colours measure
 * against that list. Status colours are then searched a second time with a glass panel added to
 * the list, and the diff washes are checked last. A scheme that fails a contrast search or the
 * diff check throws, so a caller gets either a whole theme or none.
 */
import { DEFAULT_GLASS_TINT, type SchemeId } from '../appearance.ts';
import {
  channels,
  contrastRatio,
  hexOf,
  hexToOklch,
  hexToTriple,
  mixOklch,
  oklchToHex,
  readableColor,
} from './oklch.ts';
import type { Scheme, SchemeShell, TerminalPalette } from './schemes.ts';

// One palette of a terminal becomes all colours of the interface: surfaces are the background with a little ink, and
// every text and status colour is moved in lightness until it is readable on each of them.
export const THEME_TOKEN_NAMES = [
  'background', 'foreground', 'card', 'card-foreground', 'popover', 'popover-foreground', 'primary',
  'primary-foreground', 'secondary', 'secondary-foreground', 'muted', 'muted-foreground', 'accent', 'accent-foreground',
  'destructive', 'destructive-foreground', 'warning', 'warning-foreground', 'success', 'success-foreground', 'info',
  'info-foreground', 'emphasis', 'border', 'input', 'ring', 'ui-line', 'message-user-bg', 'message-user-fg',
  'input-bar-bg', 'overlay', 'focus-ring', 'link-fg', 'selection-bg', 'selection-fg', 'scrollbar-thumb',
  'scrollbar-track', 'kbd-bg', 'kbd-border', 'code-bg', 'code-fg', 'code-border', 'chart-1', 'chart-2', 'chart-3',
  'chart-4', 'chart-5', 'action-view', 'action-branch', 'action-compact',
] as const; // prettier-ignore
export const THEME_SURFACE_NAMES = [
  'surface-sunken',
  'surface',
  'surface-raised',
  'surface-overlay',
  'border-subtle',
  'border-strong',
] as const;
/**
 * A key added here also needs a terminal colour in `status`, and gets its glass entries from the
 * loop in `resolveTheme`.
 */
const STATUS_KEYS = ['destructive', 'warning', 'success', 'info', 'emphasis'] as const;

export type ThemeTokenName = (typeof THEME_TOKEN_NAMES)[number];
export type ThemeSurfaceName = (typeof THEME_SURFACE_NAMES)[number];
type StatusKey = (typeof STATUS_KEYS)[number];
/**
 * Nine names: five statuses and four foregrounds, as `emphasis` has none.
 */
export type GlassStatusName = StatusKey | `${Exclude<StatusKey, 'emphasis'>}-foreground`;

// The values are triples for hsl(): hue, saturation and lightness.
export interface ResolvedTheme {
  id: SchemeId;
  shell: SchemeShell;
  terminal: TerminalPalette;
  tokens: Readonly<Record<ThemeTokenName, string>>;
  surfaces: Readonly<Record<ThemeSurfaceName, string>>;
  glassStatus: Readonly<Record<GlassStatusName, string>>;
}

/**
 * The WCAG 2 AA minimum for text of normal size; the one below is that for lines and other parts
 * that are not text.
 */
const TEXT_CONTRAST = 4.5;
const LINE_CONTRAST = 3;
const WHITE = '#ffffff';
const BLACK = '#111111';

/**
 * Picks the better of the two without holding it to a minimum; a tie goes to white.
 */
const readableOn = (color: string) => (contrastRatio(WHITE, color) >= contrastRatio(BLACK, color) ? WHITE : BLACK);

export function resolveTheme({ id, shell, terminal }: Scheme): ResolvedTheme {
  const dark = shell === 'dark';
  const paper = hexToOklch(terminal.background);
  const pen = hexToOklch(terminal.foreground);
  // 0 gives the background and 1 the foreground, so `mix(0.1)` lies a tenth of the way towards the
  // text colour.
  const mix = (amount: number) => oklchToHex(mixOklch(paper, pen, amount));
  // Keeps the hue of the terminal's foreground but caps its chroma, so that text stays close to
  // grey even where the palette's own ink is strongly coloured.
  const ink = (lightness: number) => oklchToHex({ l: lightness, c: Math.min(pen.c, 0.012), h: pen.h });

  // This list is both a source of tokens and what `readable` measures against. A surface with a
  // new mix belongs here, or text on it goes unmeasured. `kbd-bg` is set further down, but with
  // the same mix as `muted`.
  const grounds = {
    background: terminal.background,
    card: mix(0.025),
    popover: mix(0.055),
    muted: mix(0.065),
    secondary: mix(0.075),
    accent: mix(0.1),
    'message-user-bg': mix(0.1),
    'input-bar-bg': mix(0.025),
    'code-bg': mix(0.025),
    'surface-sunken': mix(0.015),
    surface: mix(0.025),
    'surface-raised': mix(0.045),
    'surface-overlay': mix(0.055),
  };
  const everyGround = Object.values(grounds);
  // The scheme and role form the label of an error, such as `nord/muted`. A dark shell searches
  // towards white, a light one towards black.
  const readable = (color: string, role: string, minimum = TEXT_CONTRAST, against = everyGround) =>
    readableColor(color, against, minimum, dark, `${id}/${role}`);

  // Set to a fixed lightness, not searched for; the diff check near the end measures it on the
  // washed surfaces.
  const foreground = ink(dark ? 0.985 : 0.16);
  const mutedForeground = readable(ink(dark ? 0.708 : 0.523), 'muted');
  const status: Record<StatusKey, string> = {
    destructive: readable(terminal.red, 'destructive'),
    warning: readable(terminal.yellow, 'warning'),
    success: readable(terminal.green, 'success'),
    info: readable(terminal.blue, 'info'),
    emphasis: readable(terminal.yellow, 'emphasis'),
  };
  const uiLine = readable(mix(dark ? 0.54 : 0.52), 'ui-line', LINE_CONTRAST);
  const selection = terminal.selectionBackground;
  // The selection is measured alone and picks its own direction, whatever the shell. On `#7a7f85`
  // of the dark `github-dark`, white reaches about 4.04 and black 5.2, so the text goes dark; a
  // search towards white would throw.
  const selectionForeground = readableColor(
    foreground,
    [selection],
    TEXT_CONTRAST,
    contrastRatio('#ffffff', selection) > contrastRatio('#000000', selection),
    `${id}/selection`,
  );

  const behindGlass = glassGround(grounds.card, dark);
  const glassStatus: Partial<Record<GlassStatusName, string>> = {};
  for (const key of STATUS_KEYS) {
    // Starts from the colour already found for the plain surfaces, so it moves on only if the
    // glass demands more.
    const safe = readable(status[key], `glass-${key}`, TEXT_CONTRAST, [...everyGround, behindGlass]);
    glassStatus[key] = hexToTriple(safe);
    if (key !== 'emphasis') glassStatus[`${key}-foreground`] = hexToTriple(readableOn(safe));
  }

  const border = mix(0.18);
  const strongBorder = mix(0.32);
  // The type asks for every token and surface name, so a name added to either list does not
  // compile until it has a colour here.
  const colors: Record<ThemeTokenName | ThemeSurfaceName, string> = {
    ...grounds,
    ...status,
    foreground,
    'card-foreground': foreground,
    'popover-foreground': foreground,
    primary: foreground,
    'primary-foreground': terminal.background,
    'secondary-foreground': foreground,
    'muted-foreground': mutedForeground,
    'accent-foreground': foreground,
    'destructive-foreground': readableOn(status.destructive),
    'warning-foreground': readableOn(status.warning),
    'success-foreground': readableOn(status.success),
    'info-foreground': readableOn(status.info),
    border,
    input: border,
    ring: foreground,
    'ui-line': uiLine,
    'message-user-fg': foreground,
    overlay: '#000000',
    'focus-ring': foreground,
    'link-fg': foreground,
    'selection-bg': selection,
    'selection-fg': selectionForeground,
    'scrollbar-thumb': strongBorder,
    'scrollbar-track': terminal.background,
    'kbd-bg': mix(0.065),
    'kbd-border': border,
    'code-fg': foreground,
    'code-border': border,
    'chart-1': terminal.blue,
    'chart-2': terminal.green,
    'chart-3': terminal.magenta,
    'chart-4': terminal.yellow,
    'chart-5': terminal.red,
    'action-view': terminal.magenta,
    'action-branch': terminal.yellow,
    'action-compact': terminal.blue,
    'border-subtle': mix(0.1),
    'border-strong': strongBorder,
  };

  // The washes depend on the finished status colours, so they can only be checked now. Nothing is
  // adjusted here: text below the minimum on one ground is enough to refuse the scheme.
  for (const state of ['success', 'destructive'] as const) {
    const unreadable = everyGround.some(
      (ground) => contrastRatio(foreground, wash(status[state], ground)) < TEXT_CONTRAST,
    );
    if (unreadable) throw new Error(`Unreadable diff text: ${id}/${state}`);
  }

  // The keys come out in the order of `names`, which the tests compare.
  const triples = <Name extends keyof typeof colors>(names: readonly Name[]) =>
    Object.fromEntries(names.map((name) => [name, hexToTriple(colors[name])])) as Record<Name, string>;
  return {
    id,
    shell,
    terminal,
    tokens: triples(THEME_TOKEN_NAMES),
    surfaces: triples(THEME_SURFACE_NAMES),
    glassStatus: glassStatus as ResolvedTheme['glassStatus'],
  };
}

/**
 * A channel is a byte divided by 255; rounding gets the whole byte back from the fraction.
 */
const byteOf = (channel: number) => Math.round(channel * 255);

// What a panel of glass at the default tint looks like over a middling desktop. Status colours must hold there too.
function glassGround(card: string, dark: boolean): string {
  // A grey that counts for 0.6 beside the tinted card. The two weights add up to 1 at a tint of
  // 40, so a change of the default tint concerns this factor too. At 40, a dark card channel of 20
  // gives 8 + 84 = 92.
  const material = dark ? 140 : 168;
  // Rounds towards the harder case: a brighter ground under light text, a darker one under dark
  // text.
  const toByte = dark ? Math.ceil : Math.floor;
  return hexOf(channels(card).map((channel) => toByte((byteOf(channel) * DEFAULT_GLASS_TINT) / 100 + material * 0.6)));
}

// A changed line of a diff: the status colour as a thin wash over the surface.
function wash(status: string, ground: string): string {
  const below = channels(ground);
  // A status channel of 200 over a ground of 20 gives 30 + 17 = 47.
  return hexOf(channels(status).map((channel, index) => byteOf(channel) * 0.15 + byteOf(below[index]!) * 0.85));
}
