/*
 * Polls the page's accessibility tree until a text appears in it or the time runs out, and reports
 * which of the two happened and how long it took. Running out of time is a normal result; when the
 * page's signal aborts a sleep, the promise rejects instead.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { AccessibilityNode } from './accessibility.ts';
import type { AgentPage } from './agent-page.ts';

const MAX_WAIT_MS = 30_000;
const ROUND_MS = 250;

/** Without a text, waits the whole time. */
export async function waitForText(
  page: AgentPage,
  { text, timeMs = MAX_WAIT_MS }: { text?: string; timeMs?: number },
  maxMs = MAX_WAIT_MS,
): Promise<{ found: boolean; waitedMs: number }> {
  const start = performance.now();
  const limit = Math.min(Math.max(0, timeMs), maxMs);
  const waited = () => Math.round(performance.now() - start);
  if (text === undefined) {
    await sleep(limit, undefined, { signal: page.signal });
    return { found: false, waitedMs: waited() };
  }
  for (;;) {
    if (says(await page.tree(), text)) return { found: true, waitedMs: waited() };
    // Looked at after the check, so even a limit of 0 reads the tree once. With 100 ms left the
    // sleep is 100, not 250, and one more check follows it.
    const left = limit - waited();
    if (left <= 0) return { found: false, waitedMs: waited() };
    await sleep(Math.min(ROUND_MS, left), undefined, { signal: page.signal });
  }
}

// Pages cut their texts into pieces as they like, so only the characters count.
const bare = (text: string) => text.replaceAll(/\s+/g, '');
const says = (nodes: readonly AccessibilityNode[], text: string) =>
  bare(
    nodes
      .filter(({ ignored, role }) => !ignored && role?.value === 'StaticText')
      .map(({ name }) => name?.value ?? '')
      .join(''),
  ).includes(bare(text));
