// What only the user types himself, and what nobody else needs to see typed.
type Attributes = ReadonlyMap<string, string>;

/** What the field is for, when agents don't fill it in. */
export function sensitiveFieldKind(attributes: Attributes): string | undefined {
  if (attributes.get('type')?.trim().toLowerCase() === 'password') return 'a password field';
  const tokens = (attributes.get('autocomplete') ?? '').toLowerCase().split(/\s+/);
  if (tokens.some((token) => token.startsWith('cc-'))) return 'a payment card field';
  if (tokens.includes('one-time-code')) return 'a one-time code field';
  if (tokens.includes('current-password') || tokens.includes('new-password')) return 'a password field';
  return undefined;
}

const TYPED_ROLES = new Set(['textbox', 'searchbox', 'combobox', 'spinbutton']);
const TELLING_ATTRIBUTES = ['type', 'autocomplete', 'name', 'id', 'aria-label', 'placeholder'];
const SECRET =
  /pass|pwd|secret|token|api[-_ ]?key|credential|one[-_ ]?time|otp|security[-_ ]?code|비밀번호|암호|토큰|인증.?코드/i;

/** Whether the name of an element could give away what was typed there. */
export function isRedacted(attributes: Attributes, { role, name }: { role: string; name: string }): boolean {
  if (TYPED_ROLES.has(role) || sensitiveFieldKind(attributes)) return true;
  return SECRET.test([...TELLING_ATTRIBUTES.map((key) => attributes.get(key) ?? ''), role, name].join(' '));
}
