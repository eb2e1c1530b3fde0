// `npm test` runs everything: types, lint, format, unit and view tests, the build, and the whole program in Chromium.
// `npm test -- src/main/files` runs only the tests below a path, `npm test -- types lint` only the steps named.
import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join, normalize } from 'node:path';
import { ensurePackages, ensureSystem, filesBelow, nodeProgram, root, toolEnvironment } from './setup.mjs';

if (!process.env.QOR_TEST_READY) {
  ensurePackages();
  ensureSystem();
  // the rest wants the project's own Node
  const again = spawnSync(nodeProgram(), [join(root, 'scripts', 'test.mjs'), ...process.argv.slice(2)], {
    cwd: root,
    stdio: 'inherit',
    env: { ...toolEnvironment(), LC_ALL: 'C.UTF-8', QOR_TEST_READY: '1' }, // programs speak to the tests in one language
  });
  process.exit(again.status ?? 1);
}

/** More failing files than this are no accident. */
const MOST_UNSTABLE = 3;

const views = ['--import', './test/tsx.mjs', '--import', './test/dom.mjs'];

const steps = {
  types: () => run('node', ['scripts/types.mjs']),
  lint: () => run('oxlint', ['--type-aware', 'src', 'test', 'scripts']),
  format: () => run('oxfmt', ['--check', 'src', 'test', 'scripts']),
  unit: () => runTests([], testFiles(isUnitTest)),
  views: () => runTests(views, testFiles(isViewTest)),
  build: () => run('node', ['scripts/build.mjs']),
  browser: () => runTests(['--test-concurrency=3'], testFiles(isBrowserTest)),
};

// Tests of page code run beside a document, all others without one, and some in the real browser.
const isBrowserTest = (file) => file.endsWith('.browser.test.ts');
const isViewTest = (file) => !isBrowserTest(file) && /\.test\.tsx?$/.test(file) && file.startsWith(pageFolder);
const isUnitTest = (file) => !isBrowserTest(file) && file.endsWith('.test.ts') && !file.startsWith(pageFolder);
const pageFolder = join('src', 'ui');

function run(program, args, options = {}) {
  return spawnSync(program, args, { cwd: root, stdio: 'inherit', ...options }).status === 0;
}

/** The test files of a kind, all of them or those below the paths that were asked for. */
function testFiles(isWanted) {
  const places = paths.length > 0 ? paths : ['src', 'test'];
  return places
    .flatMap((place) => (place.includes('.test.') ? [normalize(place)] : filesBelow(place)))
    .filter(isWanted);
}

function runTests(options, files) {
  if (files.length === 0) return true;
  const failures = join(root, 'node_modules', `.qor-failed-${process.pid}`);
  // a test that waits for ever is a failure with a name, and what it leaves open ends with the step
  const reported = ['--test', '--test-timeout=120000', '--test-reporter=./test/reporter.mjs'];
  const env = { ...process.env, QOR_FAILED_FILES: failures };
  const runFiles = (some) => run('node', [...options, ...reported, ...some], { timeout: 15 * 60_000, env });
  if (runFiles(files)) return true;

  // Real browsers and processes now and then miss a beat on a machine with too much to do. That is worth a repair, and named
  // here, but says little about the change at hand.
  const again = existsSync(failures) ? [...new Set(readFileSync(failures, 'utf8').trim().split('\n'))] : [];
  rmSync(failures, { force: true });
  if (again.length === 0 || again.length > MOST_UNSTABLE) return false;
  console.log(`\nOnce more, one by one: ${again.join(', ')}`);
  const passed = again.every((file) => runFiles([file]));
  rmSync(failures, { force: true });
  if (passed) console.log(`UNSTABLE: it passed alone, and wants repair: ${again.join(', ')}`);
  return passed;
}

const wanted = process.argv.slice(2);
const paths = wanted.filter((word) => existsSync(join(root, word)) && !(word in steps));
const unknown = wanted.filter((word) => !(word in steps) && !paths.includes(word));
if (unknown.length > 0) {
  console.error(`No step and no path: ${unknown.join(', ')}. Steps: ${Object.keys(steps).join(', ')}.`);
  process.exit(2);
}
const named = wanted.filter((word) => word in steps);
const chosen = named.length > 0 ? named : paths.length > 0 ? ['unit', 'views', 'browser'] : Object.keys(steps);

const failed = [];
for (const step of chosen) {
  const began = Date.now();
  const passed = steps[step]();
  console.log(`${passed ? 'ok    ' : 'FAILED'} ${step} (${((Date.now() - began) / 1000).toFixed(1)} s)`);
  if (!passed) failed.push(step);
}
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.join(', ')}`);
  process.exit(1);
}
