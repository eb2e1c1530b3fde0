// Builds what ships: one bundle for the main process and one for the host without windows, a script for each kind of
// page, and the pages themselves. The layout is what `src/main/host-resources` expects at run time.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { fail, filesBelow, nodeProgram, root, run } from './setup.mjs';

const dist = join(root, 'dist');
const builtStamp = join(dist, 'built');

// A program that runs keeps its files until the new ones are whole.
const next = join(root, 'dist.next', String(process.pid));
const shipped = join(next, 'src');

/** Loaded from node_modules at run time: they bring native files or start themselves. */
const external = [
  /^sharp$/,
  /^@lydell\/node-pty/,
  /^koffi$/,
  /^@napi-rs\/canvas/,
  /^pdfjs-dist/,
  /^mvdan-sh$/,
  /^@anthropic-ai\/sandbox-runtime/,
  /^rolldown$/, // only a run from source compiles page scripts
];

/** Notes of the bundler that say nothing to somebody who only wants to start Qor. */
const checks = { ineffectiveDynamicImport: false, bundlerTimings: false };

async function buildProcesses() {
  const { build } = await import('rolldown');
  await build({
    cwd: root,
    input: {
      main: 'src/main/main.ts',
      headless: 'src/headless/main.ts',
      // children of the host, which find them under these names
      'image-preparation-child': 'src/main/tools/image/image-preparation-child.ts',
    },
    platform: 'node',
    external,
    logLevel: 'warn',
    checks,
    output: {
      dir: join(shipped, 'main'),
      format: 'cjs', // modules of the newer kind take Node twice as long to load
      entryFileNames: '[name].cjs',
      chunkFileNames: 'chunks/[name]-[hash].cjs',
      // what every headless start needs lies in one file: forty small ones cost it a third of its time
      codeSplitting: {
        groups: [
          {
            name: 'host',
            test: /src.main.(headless.headless-run|composition.slots.(core|settings)|files.file-lock)\.ts/,
          },
        ],
      },
      sourcemap: true,
      // Node reads plain ASCII faster; what licences ask for stays
      charset: 'ascii',
      comments: { legal: true, annotation: false, jsdoc: false },
      minify: { compress: true, mangle: false, codegen: false },
    },
  });
}

async function buildBridges() {
  const { build } = await import('rolldown');
  const bridges = {
    'bridge-main': 'src/bridge/main.ts',
    'bridge-floating-dock': 'src/bridge/floating-dock.ts',
    'bridge-audio-capture': 'src/bridge/audio-capture.ts',
    'page/page-world': 'src/desktop/page/page-world.ts',
    'page/bridge-host': 'src/desktop/page/bridge-host.ts',
    'page/guest-page': 'src/desktop/page/guest-page.ts',
    'page/guest-host': 'src/desktop/page/guest-host.ts',
  };
  for (const [name, input] of Object.entries(bridges)) {
    await build({
      cwd: root,
      input,
      platform: 'browser',
      logLevel: 'warn',
      output: { file: join(shipped, `${name}.js`), format: 'iife' },
    });
  }
}

// Every folder of src/ui that holds a page document becomes a page of the program: dist/pages/FOLDER/index.html. Each is
// built alone: what it starts with is one file then, where pages that share their code would load a hundred.
async function buildPages() {
  const { build } = await import('vite');
  const documents = filesBelow('src/ui').filter((file) => /^src.ui.[^\\/]+.index\.html$/.test(file));
  const outDir = join(next, 'pages');
  await Promise.all(
    documents.map((file) =>
      build({
        configFile: join(root, 'vite.config.ts'),
        logLevel: 'warn',
        build: { outDir, emptyOutDir: false, rolldownOptions: { input: join(root, file), checks } },
      }),
    ),
  );
}

async function buildAll() {
  const sources = sourcesNow();
  mkdirSync(shipped, { recursive: true });
  try {
    await Promise.all([buildProcesses(), buildBridges(), buildPages()]);
    writeFileSync(join(next, 'built'), sources);
    if (existsSync(dist)) renameSync(dist, `${next}.old`);
    renameSync(next, dist);
  } finally {
    rmSync(next, { recursive: true, force: true });
    rmSync(`${next}.old`, { recursive: true, force: true });
  }
}

/** A digest of everything that the build reads, by size and time: cheap enough for every start. */
function sourcesNow() {
  const files = [
    ...filesBelow('src'),
    ...filesBelow('resources'),
    'package-lock.json',
    'vite.config.ts',
    'scripts/build.mjs',
  ];
  const state = createHash('sha256');
  for (const file of files) {
    if (/\.test\.tsx?$/.test(file)) continue;
    const { size, mtimeMs } = statSync(join(root, file));
    state.update(`${file} ${size} ${mtimeMs}\n`);
  }
  return state.digest('hex');
}

/** Runs on any Node that can set Qor up; the build itself wants the project's own. */
export function buildIfChanged() {
  let built;
  try {
    built = readFileSync(builtStamp, 'utf8');
  } catch {
    // never built
  }
  if (built === sourcesNow()) return;
  console.log('Building Qor ...');
  try {
    run(nodeProgram(), [fileURLToPath(import.meta.url)]);
  } catch {
    fail('Qor could not be built; the reason stands above.');
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await buildAll();
