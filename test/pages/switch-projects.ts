import type { Page } from 'playwright-core';

const ROUNDS = 30;

/** What a change between two projects of 1,000 conversations costs in script, in milliseconds: the median of many. */
export async function switchProjects(page: Page): Promise<number> {
  const row = (index: number) => page.getByTestId(`sidebar-session-s${index}`);
  await row(0).waitFor();
  const devtools = await page.context().newCDPSession(page);
  // The time of the thread, not of the clock: other programs run on this machine.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });
  const scriptMs = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'ScriptDuration')!.value;
  };
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = await scriptMs();
    await page.evaluate(
      (root) => {
        (globalThis as any).services.projectCommands.selectRoot(root);
        return new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
      },
      ['/work/web', '/work/atlas'][round % 2],
    );
    times.push((await scriptMs()) - start);
    await row(round % 2 ? 0 : 1).waitFor();
  }
  return times.toSorted((a, b) => a - b)[ROUNDS >> 1]!;
}
