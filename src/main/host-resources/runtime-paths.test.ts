/*
 * Runs the folder search against a made-up set of files, passed in place of existsSync, so no
 * build has to exist on disk.
 */
import assert from 'node:assert/strict';
import path from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { resolveRuntimePathsFromModuleUrl } from './runtime-paths.ts';

/**
 * Resolved, so that it is absolute on the host system, as pathToFileURL and the upward search
 * expect.
 */
const app = path.resolve('/app');
const built = {
  distSrcDir: path.join(app, 'dist/src'),
  mainDir: path.join(app, 'dist/src/main'),
  distRoot: path.join(app, 'dist'),
  projectRoot: app,
};

// In the last case main.cjs alone does not mark a build, so the folders are derived from the
// module's own folder, chunks.
for (const [name, files, expected] of [
  ['a build with windows', ['dist/src/main/main.cjs', 'dist/src/bridge-main.js'], built],
  ['a build without windows', ['dist/src/main/main.cjs', 'dist/src/main/headless-manifest.json'], built],
  [
    'no build',
    ['dist/src/main/main.cjs'],
    {
      distSrcDir: built.mainDir,
      mainDir: path.join(built.mainDir, 'chunks'),
      distRoot: built.distSrcDir,
      projectRoot: built.distSrcDir,
    },
  ],
] as const)
  test(`a module finds the folders of ${name}`, () => {
    const there = new Set(files.map((file) => path.join(app, file)));
    const module = pathToFileURL(path.join(app, 'dist/src/main/chunks/x.mjs')).href;
    assert.deepEqual(
      resolveRuntimePathsFromModuleUrl(module, (file) => there.has(file)),
      expected,
    );
  });
