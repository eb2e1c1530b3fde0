// Colour arithmetic of the theme. Mixing happens in OKLCH, where equal steps look equal; contrast is that of WCAG 2.
export interface Oklch {
  /**
   * Runs from 0 for black to 1 for white, the two ends that `readableColor` searches towards.
   */
  l: number;
  c: number;
  h: number;
}

export type LinearRgb = readonly [red: number, green: number, blue: number];

/**
 * Below this chroma the angle from `atan2` is only rounding noise. `hexToOklch` then stores hue 0,
 * and `mixOklch` takes the hue of the other colour.
 */
const ACHROMATIC = 0.000001;
/**
 * Arithmetic can leave a channel of a displayable colour a hair outside 0 to 1. Without this slack
 * such a colour would be sent through the chroma search.
 */
const GAMUT_MARGIN = 0.000001;

export function srgbToLinear(channel: number): number {
  return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
}

export function linearToSrgb(channel: number): number {
  return channel <= 0.0031308 ? 12.92 * channel : 1.055 * channel ** (1 / 2.4) - 0.055;
}

/**
 * Needs `#` and six digits: the pairs are read at fixed places, and a missing pair gives NaN.
 * `#777777` gives 119 / 255 for each channel.
 */
export function channels(hex: string): LinearRgb {
  const at = (index: number) => Number.parseInt(hex.slice(index, index + 2), 16) / 255;
  return [at(1), at(3), at(5)];
}

function linearChannels(hex: string): LinearRgb {
  const [r, g, b] = channels(hex);
  return [srgbToLinear(r), srgbToLinear(g), srgbToLinear(b)];
}

export function hexToOklch(hex: string): Oklch {
  const [r, g, b] = linearChannels(hex);
  const long = Math.cbrt(0.4122214708 * r + 0.5363325363 * g + 0.0514459929 * b);
  const medium = Math.cbrt(0.2119034982 * r + 0.6806995451 * g + 0.1073969566 * b);
  const short = Math.cbrt(0.0883024619 * r + 0.2817188376 * g + 0.6299787005 * b);
  const l = 0.2104542553 * long + 0.793617785 * medium - 0.0040720468 * short;
  const a = 1.9779984951 * long - 2.428592205 * medium + 0.4505937099 * short;
  const bb = 0.0259040371 * long + 0.7827717662 * medium - 0.808675766 * short;
  const c = Math.hypot(a, bb);
  const degrees = (Math.atan2(bb, a) * 180) / Math.PI;
  // `atan2` gives -180 to 180, so -30 becomes 330.
  return { l, c, h: c < ACHROMATIC ? 0 : (degrees + 360) % 360 };
}

/**
 * The channels are linear and deliberately not clamped: `inGamut` needs to see how far they lie
 * outside 0 to 1.
 */
export function oklchToSrgb({ l, c, h }: Oklch): LinearRgb {
  const angle = (h * Math.PI) / 180;
  const a = c * Math.cos(angle);
  const b = c * Math.sin(angle);
  const long = (l + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const medium = (l - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const short = (l - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * long - 3.3077115913 * medium + 0.2309699292 * short,
    -1.2684380046 * long + 2.6097574011 * medium - 0.3413193965 * short,
    -0.0041960863 * long - 0.7034186147 * medium + 1.707614701 * short,
  ];
}

export function inGamut(rgb: LinearRgb): boolean {
  return rgb.every((channel) => channel >= -GAMUT_MARGIN && channel <= 1 + GAMUT_MARGIN);
}

const clamp = (value: number) => Math.min(1, Math.max(0, value));

// A channel of 0 to 255 as two digits; halves go up.
export function hexOf(bytes: readonly number[]): string {
  return `#${bytes
    .map((byte) =>
      Math.floor(byte + 0.5)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')}`;
}

// A colour that no screen shows loses chroma until one does; its lightness and hue stay.
export function oklchToHex(color: Oklch): string {
  let rgb = oklchToSrgb(color);
  if (!inGamut(rgb)) {
    // Bisection on chroma: `low` is 0 or a chroma that fitted, `high` one that did not. Twenty
    // halvings of 0.4 leave a gap of about 0.0000004.
    let low = 0;
    let high = color.c;
    for (let step = 0; step < 20; step++) {
      const middle = (low + high) / 2;
      if (inGamut(oklchToSrgb({ ...color, c: middle }))) low = middle;
      else high = middle;
    }
    // Takes `low`, as the last `middle` may have been one that did not fit.
    rgb = oklchToSrgb({ ...color, c: low });
  }
  // A lightness outside 0 to 1 does not fit even at chroma 0; clamping still keeps such a channel
  // within two digits.
  return hexOf(rgb.map((channel) => clamp(linearToSrgb(clamp(channel))) * 255));
}

export function mixOklch(a: Oklch, b: Oklch, t: number): Oklch {
  // A grey has no hue of its own. Borrowing the other one keeps a mix of grey and blue from
  // passing through unrelated hues.
  const from = a.c < ACHROMATIC ? b.h : a.h;
  const to = b.c < ACHROMATIC ? a.h : b.h;
  // The hue goes the short way round: from 350 to 10 the turn is -340, which becomes 20, so
  // halfway lies 0 and not 180.
  let turn = to - from;
  if (turn > 180) turn -= 360;
  else if (turn < -180) turn += 360;
  return {
    l: a.l + (b.l - a.l) * t,
    c: Math.max(0, a.c + (b.c - a.c) * t),
    h: (from + turn * t + 360) % 360,
  };
}

function luminance(hex: string): number {
  const [r, g, b] = linearChannels(hex);
  return 0.2126 * r + 0.7152 * g + 0.0722 * b;
}

export function contrastRatio(a: string, b: string): number {
  const first = luminance(a);
  const second = luminance(b);
  // The lighter one goes on top, so the order of the arguments does not matter and the ratio is at
  // least 1.
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05);
}

// The arguments of an hsl() colour, so that styles can add their own alpha.
export function hexToTriple(hex: string): string {
  const [r, g, b] = channels(hex);
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const delta = max - min;
  const lightness = (max + min) / 2;
  // Black and white would divide 0 by 0 here, hence the case for greys.
  const saturation = delta === 0 ? 0 : delta / (1 - Math.abs(2 * lightness - 1));
  let sector = 0;
  if (delta > 0) {
    if (max === r) sector = ((g - b) / delta + 6) % 6;
    else if (max === g) sector = (b - r) / delta + 2;
    else sector = (r - g) / delta + 4;
  }
  return `${(sector * 60).toFixed(4)} ${(saturation * 100).toFixed(4)}% ${(lightness * 100).toFixed(4)}%`;
}

// The colour nearest in lightness that is readable on every surface, a little above the minimum so that rounding to
// eight bits cannot undo it.
export function readableColor(
  color: string,
  surfaces: readonly string[],
  minimum: number,
  light: boolean,
  label: string,
): string {
  const own = hexToOklch(color);
  const candidate = (lightness: number) => oklchToHex({ ...own, l: lightness });
  // The worst surface counts. With no surfaces the minimum is Infinity and the colour passes as it
  // is.
  const score = (hex: string) => Math.min(...surfaces.map((surface) => contrastRatio(hex, surface)));
  const passes = (lightness: number) => score(candidate(lightness)) >= minimum + 0.01;

  if (passes(own.l)) return candidate(own.l);
  // From here on `failing` misses the contrast and `passing` reaches it, and each halving keeps
  // that true. The search goes one way only, lighter or darker as `light` says.
  let failing = own.l;
  let passing = light ? 1 : 0;
  // If even the far end fails, the bisection would have no passing value to close in on.
  if (!passes(passing)) throw new Error(`Color cannot reach required contrast: ${label}`);
  for (let step = 0; step < 24; step++) {
    const middle = (failing + passing) / 2;
    if (passes(middle)) passing = middle;
    else failing = middle;
  }
  const result = candidate(passing);
  if (score(result) < minimum) throw new Error(`Color contrast failed: ${label}`);
  return result;
}
