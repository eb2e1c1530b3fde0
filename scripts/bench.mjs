// `npm run bench` prints how long things take as ratios to a raw baseline of the same run, so that the figures of a fast
// and a slow machine compare. `npm run bench -- transcript` runs only the files whose names begin so.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { buildIfChanged } from './build.mjs';
import { nodeProgram, root, run } from './setup.mjs';

const folder = join(root, 'scripts', 'bench');

if (!process.env.QOR_BENCH) {
  buildIfChanged();
  run(nodeProgram(), [process.argv[1], ...process.argv.slice(2)], { env: { ...process.env, QOR_BENCH: '1' } });
} else {
  const wanted = process.argv.slice(2);
  const files = readdirSync(folder)
    .filter((file) => file.endsWith('.mjs') && (wanted.length === 0 || wanted.some((name) => file.startsWith(name))))
    .toSorted();
  console.log(`${'ratio'.padStart(7)} ${'limit'.padStart(6)} ${'measured'.padStart(11)} ${'baseline'.padStart(11)}`);
  for (const file of files) {
    const measure = await import(join(folder, file));
    for (const row of measure.rows ?? [measure]) await print(row);
  }
  process.exit(); // a browser or server that a measure left open must not hold the terminal
}

async function print({ name, run: measure, limit }) {
  const { baseline, measured } = await measure();
  const ratio = measured / baseline;
  const over = limit !== undefined && ratio > limit ? '  over its limit' : '';
  const cells = [ratio.toFixed(2).padStart(7), String(limit ?? '').padStart(6), ms(measured), ms(baseline)];
  console.log(`${cells.join(' ')}  ${name}${over}`);
}

function ms(value) {
  return `${value.toFixed(value < 10 ? 2 : 0)} ms`.padStart(11);
}
