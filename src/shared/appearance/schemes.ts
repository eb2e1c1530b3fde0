/*
 * Holds the built-in palettes as compact text and turns them into typed records once, when the
 * module loads. A colour gets its name purely from its place in the text, matched against the list
 * of names below, so the two must keep the same order. `requireScheme` then looks a scheme up by
 * id in the finished list.
 */
import type { SchemeId } from '../appearance.ts';

// The twelve terminal palettes that everything on screen is derived from.
const TERMINAL_COLORS = [
  'background',
  'foreground',
  'cursor',
  'selectionBackground',
  'black',
  'red',
  'green',
  'yellow',
  'blue',
  'magenta',
  'cyan',
  'white',
  'brightBlack',
  'brightRed',
  'brightGreen',
  'brightYellow',
  'brightBlue',
  'brightMagenta',
  'brightCyan',
  'brightWhite',
] as const;

/**
 * Values are written `#rrggbb`, the form that `channels` in `oklch.ts` reads by position.
 */
export type TerminalPalette = Readonly<Record<(typeof TERMINAL_COLORS)[number], string>>;
/**
 * Decides more than a label: `resolveTheme` lightens text for `dark` and darkens it for `light`,
 * so a wrong shell sends the contrast search the wrong way.
 */
export type SchemeShell = 'dark' | 'light';

export interface Scheme {
  /**
   * Also appears in the error labels of `resolveTheme`, where it tells which palette failed.
   */
  readonly id: SchemeId;
  readonly name: string;
  readonly shell: SchemeShell;
  /**
   * `resolveTheme` derives colours from the background, foreground, selection, red, green, yellow,
   * blue and magenta. The others it hands on untouched as part of the palette.
   */
  readonly terminal: TerminalPalette;
}

// Each palette on three lines: ground, ink, cursor and selection; the eight colours; the eight bright ones.
function scheme(id: SchemeId, name: string, shell: SchemeShell, colors: string): Scheme {
  // Without `trim` the line break at the start would yield an empty first value and shift each
  // colour by one name.
  const values = colors.trim().split(/\s+/);
  // Goes by index: in `github-dark` the sixth value, `#ff7b72`, becomes `red`. The text must hold
  // exactly twenty values, as the `!` hides a missing one from the compiler and a surplus one is
  // dropped.
  const terminal = Object.fromEntries(TERMINAL_COLORS.map((color, index) => [color, values[index]!]));
  // `Object.fromEntries` forgets which keys it was given, hence the cast.
  return { id, name, shell, terminal: terminal as TerminalPalette };
}

/**
 * The order counts: the tests expect the dark ids and then the light ones, as `appearance.ts`
 * lists them. Digits must be lower case, because a test converts each colour to OKLCH and back and
 * compares the text.
 */
export const SCHEMES: readonly Scheme[] = [
  scheme(
    'github-dark',
    'GitHub Dark',
    'dark',
    `
    #0d1117 #e6edf3 #2f81f7 #7a7f85
    #484f58 #ff7b72 #3fb950 #d29922 #58a6ff #bc8cff #39c5cf #b1bac4
    #6e7681 #ffa198 #56d364 #e3b341 #79c0ff #d2a8ff #56d4dd #ffffff`,
  ),
  scheme(
    'gruvbox-dark',
    'Gruvbox Dark',
    'dark',
    `
    #282828 #ebdbb2 #ebdbb2 #47423e
    #282828 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984
    #928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2`,
  ),
  scheme(
    'catppuccin-mocha',
    'Catppuccin Mocha',
    'dark',
    `
    #1e1e2e #cdd6f4 #f5e0dc #8a7f85
    #45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #bac2de
    #585b70 #f7aec2 #c2ecbf #fcd682 #aeccfc #f398da #b1eae1 #a6adc8`,
  ),
  scheme(
    'tokyo-night',
    'Tokyo Night',
    'dark',
    `
    #1a1b26 #c0caf5 #c0caf5 #273151
    #15161e #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #a9b1d6
    #414868 #f7768e #9ece6a #e0af68 #7aa2f7 #bb9af7 #7dcfff #c0caf5`,
  ),
  scheme(
    'nord',
    'Nord',
    'dark',
    `
    #2e3440 #d8dee9 #eceff4 #8d929a
    #3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #e5e9f0
    #596377 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #8fbcbb #eceff4`,
  ),
  scheme(
    'solarized-dark',
    'Solarized Dark',
    'dark',
    `
    #002b36 #839496 #839496 #04313c
    #073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5
    #335e69 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3`,
  ),
  scheme(
    'github-light',
    'GitHub Light',
    'light',
    `
    #ffffff #1f2328 #0969da #8f9194
    #24292f #cf222e #116329 #4d2d00 #0969da #8250df #1b7c83 #6e7781
    #57606a #a40e26 #1a7f37 #633c01 #218bff #a475f9 #3192aa #8c959f`,
  ),
  scheme(
    'gruvbox-light',
    'Gruvbox Light',
    'light',
    `
    #fbf1c7 #3c3836 #3c3836 #9c957f
    #fbf1c7 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #7c6f64
    #928374 #9d0006 #79740e #b57614 #076678 #8f3f71 #427b58 #3c3836`,
  ),
  scheme(
    'catppuccin-latte',
    'Catppuccin Latte',
    'light',
    `
    #eff1f5 #4c4f69 #dc8a78 #e6beb7
    #bcc0cc #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #5c5f77
    #acb0be #e7103f #46b02f #e49931 #3878f6 #ef95d7 #19a1a8 #6c6f85`,
  ),
  scheme(
    'one-light',
    'One Light',
    'light',
    `
    #f9f9f9 #2a2c33 #bbbbbb #f3f3f3
    #000000 #de3e35 #3f953a #d2b67c #2f5af3 #950095 #3f953a #bbbbbb
    #000000 #de3e35 #3f953a #d2b67c #2f5af3 #a00095 #3f953a #ffffff`,
  ),
  scheme(
    'solarized-light',
    'Solarized Light',
    'light',
    `
    #fdf6e3 #657b83 #657b83 #f6efdc
    #073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #bbb5a2
    #002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3`,
  ),
  scheme(
    'tokyo-night-day',
    'Tokyo Night Day',
    'light',
    `
    #e1e2e7 #3760bf #3760bf #bdc5e3
    #e9e9ed #f52a65 #587539 #8c6c3e #2e7de9 #9854f1 #007197 #6172b0
    #a1a6c5 #f52a65 #587539 #8c6c3e #2e7de9 #9854f1 #007197 #3760bf`,
  ),
];

/**
 * Takes any string, so an id that has not been checked can be passed in. The match is exact,
 * including case, and an unknown id throws instead of falling back to some default scheme.
 */
export function requireScheme(id: string): Scheme {
  const found = SCHEMES.find((entry) => entry.id === id);
  if (!found) throw new Error(`Unknown color scheme: ${id}`);
  return found;
}
