import { validateExternalUrl } from './external-url.ts';

/** By what the user allows a site to the agent: its host, whatever the page. Nothing for an address that no tab may open. */
export function browserSiteOf(url: string): string | undefined {
  const checked = validateExternalUrl(url);
  return checked.ok ? new URL(checked.url).host : undefined;
}
