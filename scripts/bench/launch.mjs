// From the start of the program to its first painted window, and until a user can write in it, against the same browser
// that opens an empty page. Both find the profile and the caches of an earlier start, as a user does.
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const ROUNDS = 7;
// When the page was first painted, by the clock of the machine.
const PAINTED = `new Promise((done) => {
  const told = new PerformanceObserver((list) => done(performance.timeOrigin + list.getEntries()[0].startTime));
  told.observe({ type: 'paint', buffered: true });
})`;
// An empty page has nothing whose painting the browser would tell of.
const DRAWN = `new Promise((done) => {
  requestAnimationFrame(() => requestAnimationFrame(() => done(performance.timeOrigin + performance.now())));
})`;
// The field that the user writes in, as soon as it is there; then when it had taken the key.
const FOCUSED = `new Promise((done) => {
  const look = () => {
    const field = document.querySelector('[data-testid="composer"]');
    if (!field || field.disabled) return setTimeout(look, 1);
    typed = new Promise((resolve) => {
      field.addEventListener('input', () => resolve(performance.timeOrigin + performance.now()), { once: true });
    });
    field.focus();
    done(true);
  };
  look();
})`;

export const rows = [
  { name: 'launch: a painted window', limit: 1.5, run: () => compare('painted') },
  { name: 'launch: the composer takes a key', limit: 2, run: () => compare('interactive') },
];

let measured;

async function compare(moment) {
  measured ??= measure();
  const { baseline, ...times } = await measured;
  return { baseline, measured: times[moment] };
}

async function measure() {
  const folder = mkdtempSync(join(tmpdir(), 'qor-bench-'));
  const times = { baseline: [], painted: [], interactive: [] };
  try {
    for (let round = -2; round < ROUNDS; round += 1) {
      const baseline = await emptyPage(join(folder, 'empty'));
      const { painted, interactive } = await program(folder);
      if (round < 0) continue; // the first starts make the home and fill the caches
      times.baseline.push(baseline);
      times.painted.push(painted);
      times.interactive.push(interactive);
    }
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  return Object.fromEntries(Object.entries(times).map(([name, list]) => [name, median(list)]));
}

async function emptyPage(profile) {
  const [{ findBrowser }, { ProtocolClient }] = await Promise.all([
    import('../../src/desktop/find-browser.ts'),
    import('../../src/desktop/protocol.ts'),
  ]);
  const args = ['--headless=new', '--remote-debugging-pipe', `--user-data-dir=${profile}`, '--no-first-run'];
  if (process.getuid?.() === 0) args.push('--no-sandbox');
  const begin = now();
  const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'];
  const browser = spawn(findBrowser(), [...args, '--disable-gpu', 'about:blank'], { stdio });
  const ended = new Promise((resolve) => browser.once('exit', resolve));
  const client = new ProtocolClient(browser.stdio[4], browser.stdio[3]);
  const { targetInfos } = await client.send('Target.getTargets');
  const page = await client.attach(targetInfos.find(({ type }) => type === 'page').targetId);
  const { result } = await page.send('Runtime.evaluate', { expression: DRAWN, awaitPromise: true });
  client.send('Browser.close').catch(() => {});
  await ended;
  return result.value - begin;
}

async function program(home) {
  const { launchQor } = await import('../../test/e2e/application.ts');
  const begin = now();
  const qor = launchQor(home);
  try {
    await qor.waitFor(FOCUSED);
    await qor.press('a');
    const interactive = (await qor.evaluate('typed')) - begin;
    return { painted: (await qor.evaluate(PAINTED)) - begin, interactive };
  } finally {
    await qor.quit();
  }
}

const now = () => performance.timeOrigin + performance.now();

const median = (list) => list.toSorted((a, b) => a - b)[list.length >> 1];
