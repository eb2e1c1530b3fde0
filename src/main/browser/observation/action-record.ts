/*
 * Builds the records that describe a browser action for display. A record starts from the page as
 * it is now and can then gain an element or a download; each step returns a new object and leaves
 * the one it was given unchanged.
 */
import type {
  BrowserActionName,
  BrowserActionRecord,
  ObservedDownloadState,
} from '../../../shared/browser-observation.ts';
import { OBSERVATION_LIMITS as limits } from '../../../shared/observation.ts';
import type { ActionElement } from '../actions/types.ts';
import type { BrowserGuest, BrowserTabRecord } from '../contracts.ts';

/** Pages write their own titles: nothing in them may turn the direction of a line or hide a part of it. */
const forDisplay = (text: string, limit: number): string =>
  text
    .replace(/[\p{Cc}\p{Cf}]+/gu, ' ')
    .trim()
    .slice(0, limit);

function addressOf(guest: BrowserGuest): string {
  const url = URL.parse(guest.url());
  // An address that cannot be parsed is shown as empty.
  if (!url) return '';
  // Removes the user name and password, so they never enter a record.
  Object.assign(url, { username: '', password: '' });
  return forDisplay(url.href, limits.browserUrlChars);
}

/** With what was known of the action before, the page of now. */
export function recordOfAction(
  action: BrowserActionName,
  { handle, rendererTabId }: BrowserTabRecord,
  guest: BrowserGuest,
  known?: BrowserActionRecord,
): BrowserActionRecord {
  const title = forDisplay(guest.title(), limits.browserTextChars);
  // The spread comes first, so current values replace older ones while a known element or download
  // stays.
  return { ...known, action, tabId: handle, rendererTabId, url: addressOf(guest), title };
}

export function withElement(
  record: BrowserActionRecord,
  { ref, role, name, redacted }: ActionElement,
): BrowserActionRecord {
  // Accepts e12, but throws on 12 or e1x.
  if (!/^e\d+$/.test(ref)) throw new Error('Invalid browser observation element reference.');
  const shown = (text: string) => forDisplay(text, limits.browserTextChars);
  return { ...record, element: { ref, role: shown(role), name: redacted ? '' : shown(name), redacted } };
}

export function withDownload(record: BrowserActionRecord, state: ObservedDownloadState): BrowserActionRecord {
  // A download record keeps the page but drops the element.
  const { element: _element, ...page } = record;
  return { ...page, action: 'download', download: { state } };
}
