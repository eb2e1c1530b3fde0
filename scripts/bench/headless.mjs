// What the host without windows adds to the start of Node itself: until it has stored a secret and ended, and until the
// first byte of a turn.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';

const ROUNDS = 15;
const host = join(import.meta.dirname, '..', '..', 'bin', 'qor-headless');

export const rows = [
  { name: 'headless: a secret is stored', run: () => compare(['--set-secret=bench.key'], 'close') },
  { name: 'headless: first byte of a turn', run: () => compare(['--exec'], 'answer') },
];
export const [{ name, run }] = rows;

/**
 * Gives medians over 15 rounds in a fresh home. The baseline is a Node that runs nothing and is
 * timed to its end, also where the host is timed only to its first byte.
 */
async function compare(args, until) {
  const folder = mkdtempSync(join(tmpdir(), 'qor-bench-'));
  const home = join(folder, 'home');
  writeFileSync(join(folder, 'key'), Buffer.alloc(32, 1), { mode: 0o600 });
  const env = {
    ...process.env,
    QOR_HOME: home,
    QOR_SECRET_KEY_FILE: join(folder, 'key'),
    QOR_USER_DATA_DIR: join(folder, 'data'),
  };
  const times = { baseline: [], measured: [] };
  try {
    // Has to come before the rounds: they start in the workspace folder, and a spawn fails when
    // its working directory does not exist.
    await timeOf(host, ['--set-secret=bench.key'], { env }, 'close'); // makes the home, and the workspace in it
    const options = { env, cwd: join(home, 'workspace') };
    for (let round = -2; round < ROUNDS; round += 1) {
      const baseline = await timeOf(process.execPath, ['-e', '0'], options, 'close');
      const measured = await timeOf(host, args, options, until);
      if (round < 0) continue; // the first runs fill the caches
      times.baseline.push(baseline);
      times.measured.push(measured);
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  return { baseline: median(times.baseline), measured: median(times.measured) };
}

/**
 * Resolves only after the process has closed, even if the time was taken at the first byte, so
 * that one run never overlaps the next.
 */
async function timeOf(command, args, options, until) {
  const begin = performance.now();
  const child = spawn(command, args, { ...options, stdio: ['pipe', 'pipe', 'ignore'] });
  // The bare Node may end without reading its input. Writing to it can then fail, and an 'error'
  // event that nobody listens to would end the whole bench.
  child.stdin.on('error', () => {}).end('value');
  const closed = once(child, 'close');
  let time;
  child.stdout.once('data', () => {
    if (until === 'answer') time = performance.now() - begin;
  });
  // The listener above takes one piece only. The rest must still be drained, since a full pipe
  // would block the child and 'close' would not come.
  child.stdout.resume();
  const [code] = await closed;
  if (until === 'close' && code !== 0) throw new Error(`${command} ended with ${code}`);
  return time ?? performance.now() - begin;
}

const median = (list) => list.toSorted((a, b) => a - b)[list.length >> 1];
