// Says that nobody sits in front of a turn. The host alone hands it out, one for each prompt that it runs by itself, and it
// is spent once: a copy, or a look-alike from outside, is worth nothing.
export interface UnattendedTurnAuthority {
  readonly kind: 'native-exec';
}

const issued = new WeakSet<object>();

export function issueUnattendedTurnAuthority(): UnattendedTurnAuthority {
  const authority = Object.freeze({ kind: 'native-exec' } as const);
  issued.add(authority);
  return authority;
}

export const isIssuedUnattendedTurnAuthority = (value: unknown): value is UnattendedTurnAuthority =>
  typeof value === 'object' && value !== null && issued.has(value);

export const consumeUnattendedTurnAuthority = (value: unknown): boolean =>
  isIssuedUnattendedTurnAuthority(value) && issued.delete(value);
