import { validateExternalUrl } from '../../../../shared/external-url.ts';

/** What somebody typed as an address that a tab may open; nothing for what is none. */
export function webAddressOf(typed: string): string | undefined {
  const text = typed.trim();
  if (!text || /\s/.test(text)) return undefined;
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text)) return checked(text);
  const address = URL.parse(`http://${text}`);
  if (!address || !isHost(address)) return undefined;
  return checked(isNearby(address) ? address.href : `https://${text}`);
}

function checked(text: string): string | undefined {
  const result = validateExternalUrl(text);
  return result.ok ? result.url : undefined;
}

/** One word alone is more likely a question than a computer in the next room. */
const isHost = ({ hostname, port }: URL) => hostname.includes('.') || isNumeric(hostname) || isLocal(hostname) || port;

/** Development servers and devices at home seldom have a certificate. */
const isNearby = ({ hostname }: URL) => isNumeric(hostname) || isLocal(hostname);
const isNumeric = (hostname: string) => hostname.startsWith('[') || /^[\d.]+$/.test(hostname);
const isLocal = (hostname: string) => /(?:^|\.)localhost$/.test(hostname);
