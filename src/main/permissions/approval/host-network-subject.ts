// A destination that the host itself describes. Only what was issued here counts: a record of the same shape may come from
// a tool's input or from a page.
export interface HostNetworkSubject {
  readonly kind: 'webfetch';
  readonly url: string;
  readonly privateNetwork?: boolean;
}

const issued = new WeakSet<object>();

export function issueHostNetworkSubject({ url, privateNetwork }: Omit<HostNetworkSubject, 'kind'>): HostNetworkSubject {
  if (typeof url !== 'string' || (privateNetwork !== undefined && typeof privateNetwork !== 'boolean')) {
    throw new Error('Host network subject has invalid destination evidence');
  }
  const subject = Object.freeze({
    kind: 'webfetch' as const,
    url,
    ...(privateNetwork !== undefined && { privateNetwork }),
  });
  issued.add(subject);
  return subject;
}

export const isHostNetworkSubject = (value: unknown): value is HostNetworkSubject =>
  typeof value === 'object' && value !== null && issued.has(value);
