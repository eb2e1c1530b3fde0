// A font the user names goes into a style property: only a plain list of families may, never another declaration.
const MAX_LENGTH = 256;
const WORD = String.raw`(?:--|-?[_\p{L}])[\p{L}\p{N}_-]*`;
const FAMILY = String.raw`(?:"[\p{L}\p{N} ,_'-]+"|'[\p{L}\p{N} ,_"-]+'|${WORD}(?: +${WORD})*)`;
const FAMILY_LIST = new RegExp(`^ *${FAMILY}(?: *, *${FAMILY})* *$`, 'u');
const CSS_WIDE_KEYWORDS = new Set(['inherit', 'initial', 'unset', 'revert', 'revert-layer', 'default']);

export function fontFamilies(list: string): string[] {
  return (list.match(/"[^"]*"|'[^']*'|[^,"']+/g) ?? []).map((family) => family.trim()).filter(Boolean);
}

export function isValidFontFamilyOverride(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length <= MAX_LENGTH &&
    FAMILY_LIST.test(value) &&
    !fontFamilies(value).some((family) => CSS_WIDE_KEYWORDS.has(family.toLowerCase()))
  );
}
