/*
 * Checks an unknown value and builds a new payload from the parts that passed, so extra fields of
 * the input are left behind. The record, scheme, shell and tokens are checked in that order, and
 * the first failure names the error. Single tokens are treated more mildly: a bad one is dropped
 * without an error.
 */
import {
  DARK_SCHEME_IDS,
  type DarkSchemeId,
  LIGHT_SCHEME_IDS,
  type LightSchemeId,
  type SchemeId,
} from '../../shared/appearance.ts';
import { HOST_THEME_TOKEN_NAMES, type HostThemeTokenName } from '../../shared/appearance/host-theme.ts';
import { isRecord } from '../../shared/is-record.ts';

// The look as the main window reports it. It goes on to plugins and into the native edge of windows, so nothing but
// colours may pass.
export interface ThemePayload {
  bundleId: SchemeId;
  shell: 'dark' | 'light';
  tokens: Partial<Record<HostThemeTokenName, string>>;
}

declare module '../host-events/host-events.ts' {
  interface HostEvents {
    'host.theme.changed': ThemePayload;
  }
}

export type ThemePayloadCheck =
  | { ok: true; safe: ThemePayload }
  | { ok: false; error: 'invalid-payload' | 'invalid-bundle-id' | 'invalid-shell' | 'missing-tokens' };

/**
 * Anchored at both ends, with no letters or brackets inside the parentheses: `hsl(220 16% 22%)`
 * matches, `hsl(var(--x))` does not.
 */
const COLOR = /^(?:#(?:[0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})|(?:rgb|hsl)a?\([\d\s.,%/+-]{1,64}\))$/i;

export function validateThemePayload(value: unknown): ThemePayloadCheck {
  if (!isRecord(value)) return { ok: false, error: 'invalid-payload' };
  const { bundleId, shell, tokens } = value;
  const isDark = DARK_SCHEME_IDS.includes(bundleId as DarkSchemeId);
  if (!isDark && !LIGHT_SCHEME_IDS.includes(bundleId as LightSchemeId)) {
    return { ok: false, error: 'invalid-bundle-id' };
  }
  const expected = isDark ? 'dark' : 'light';
  if (shell !== expected) return { ok: false, error: 'invalid-shell' };
  if (!isRecord(tokens)) return { ok: false, error: 'missing-tokens' };
  const colors = HOST_THEME_TOKEN_NAMES.filter((name) => {
    // Only own properties count, so nothing inherited can pose as a token.
    const color = Object.hasOwn(tokens, name) ? tokens[name] : undefined;
    return typeof color === 'string' && COLOR.test(color);
  });
  // May be empty, which is still a valid theme.
  const safe = Object.fromEntries(colors.map((name) => [name, tokens[name]]));
  return { ok: true, safe: { bundleId: bundleId as SchemeId, shell: expected, tokens: safe } };
}
