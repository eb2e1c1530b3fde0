// What a freshly loaded page shows: something to read, or a check whether its visitor is human.
import { setTimeout as sleep } from 'node:timers/promises';
import { TOOL_TIMEOUT_POLICY } from '../../../shared/tool-timeout-policy.ts';
import { untilAborted } from '../../tool-execution/until-aborted.ts';
import { type AccessibilityNode, readAccessibilityTree } from './accessibility.ts';
import type { PageSession } from './page-session.ts';

type Sender = Pick<PageSession, 'send'>;

/**
 * Roles that count as something to read once they also have a name that is not blank. Matching is
 * exact, capitals included.
 */
const READABLE = new Set(['heading', 'link', 'button', 'StaticText', 'textbox']);
const isReadable = ({ ignored, role, name }: AccessibilityNode) =>
  !ignored && READABLE.has(role?.value ?? '') && Boolean(name?.value?.trim());

/** Waits until there is something to read, and not for long: the page is used as it is then. */
export async function untilReadable(session: Sender, signal: AbortSignal): Promise<void> {
  const deadline = performance.now() + TOOL_TIMEOUT_POLICY.browserContentSettleMs;
  while (performance.now() < deadline) {
    // Reading may take longer than the time left, so it races a timer that does not keep the
    // process alive. The timer resolves to undefined, which ends the wait without an error; an
    // abort rejects instead.
    const reading = untilAborted(signal, readAccessibilityTree(session));
    const late = sleep(Math.max(0, deadline - performance.now()), undefined, { ref: false });
    const nodes = await Promise.race([reading, late]);
    if (!nodes || nodes.some(isReadable)) return;
    await sleep(100, undefined, { signal });
  }
}

const MAX_TITLE = 200;
/**
 * Must match the whole title, and is then enough for an answer without looking at the page.
 */
const KNOWN_TITLE =
  /^(?:just a moment(?:\.{3}|…)|attention required! \| cloudflare|잠시만 기다리(?:십|세)시?오?(?:\.{3}|…))$/i;
/**
 * May stand anywhere in a title, so it proves nothing alone: it only lets the weaker `pending`
 * selectors count.
 */
const PENDING_TITLE =
  /\b(?:checking your browser|verify(?:ing)? (?:that )?you are (?:a )?human|security check|are you a robot)\b/i;

/**
 * Searched in this order, and the first hit names the vendor. `pending` selectors match widgets
 * that ordinary pages embed too, hence their use only under a suspicious title.
 */
const VENDORS = [
  {
    vendor: 'cloudflare',
    query: '#challenge-form, #challenge-running, #cf-challenge-running, form[action*="__cf_chl"]',
    pending: 'iframe[src*="challenges.cloudflare.com"], .cf-turnstile',
  },
  { vendor: 'hcaptcha', query: 'iframe[src*="hcaptcha.com"][src*="frame=challenge"]', pending: '.h-captcha' },
  { vendor: 'recaptcha', query: 'form#captcha-form .g-recaptcha', pending: 'iframe[src*="/recaptcha/"], .g-recaptcha' },
  { vendor: 'datadome', query: 'iframe[src*="captcha-delivery.com"]' },
  { vendor: 'perimeterx', query: '#px-captcha' },
] as const;

/** Who holds the visitor up, if anybody does. Most pages with a check somewhere let him read all the same. */
export async function detectBrowserChallenge(
  session: Sender,
  title: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  signal.throwIfAborted();
  // A title of 201 characters is dropped, not cut, so neither pattern matches and the strict
  // selectors decide.
  const shown = title.length > MAX_TITLE ? '' : title.trim();
  if (KNOWN_TITLE.test(shown)) return 'cloudflare';
  const isPending = PENDING_TITLE.test(shown);
  const ending = new AbortController();
  // Running out of time gives undefined, the same answer as finding no check. The catch takes the
  // rejection that the abort below causes.
  const late = sleep(TOOL_TIMEOUT_POLICY.browserChallengeProbeMs, undefined, { signal: ending.signal }).catch(
    () => undefined,
  );
  const probe = async () => {
    for (const entry of VENDORS) {
      // A search already sent cannot be called back, but none is started after the race is over.
      if (ending.signal.aborted) return undefined;
      // Under a suspicious title `pending` replaces `query`; vendors without one keep their
      // `query`.
      const query = isPending && 'pending' in entry ? entry.pending : entry.query;
      if (await hasResults(session, query)) return entry.vendor;
    }
    return undefined;
  };
  try {
    return await untilAborted(signal, Promise.race([probe(), late]));
  } finally {
    ending.abort();
  }
}

async function hasResults(session: Sender, query: string): Promise<boolean> {
  const { searchId, resultCount } = await session.send('DOM.performSearch', {
    query,
    includeUserAgentShadowDOM: false,
  });
  // A malformed answer throws, so it is not mistaken for a page without a check.
  if (!searchId || !Number.isSafeInteger(resultCount) || resultCount < 0)
    throw new Error('Invalid browser challenge search result');
  // The browser keeps the results of each search until they are discarded. Only the count is
  // needed here.
  await session.send('DOM.discardSearchResults', { searchId });
  return resultCount > 0;
}
