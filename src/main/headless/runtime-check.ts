/*
 * Unpacks or locates uv in a new temporary folder, runs it twice, and reports its path, version
 * and digest. Any step that fails throws, so a report exists only if both runs ended well, and the
 * folder is removed either way.
 */
import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { configureHostResources, type HostResources } from '../composition/host-resources.ts';
import { sha256Hex } from '../files/digest.ts';
import { buildUvxCommand, locateUvExecutable } from './uv-executable.ts';

export interface RuntimeCheckReport {
  uv: { executable: string; version: string; sha256: string };
  uvx: { executable: string; args: string[]; ok: true };
  temporaryCacheRemoved: true;
}

/**
 * Holds for each command by itself, so the two runs together may take up to 20 seconds.
 */
const LIMIT_MS = 10_000;

/** Shows that the tool which runs Python for plugins came with this application, and runs here. */
export async function runtimeCheck({ resourcePath, isPackaged }: HostResources): Promise<RuntimeCheckReport> {
  // Must come first, since locateUvExecutable reads these resources to find uv.
  configureHostResources({ resourcePath, isPackaged });
  const uvRuntimeDir = mkdtempSync(join(tmpdir(), 'qor-runtime-check-'));
  const run = async (command: string, args: readonly string[]) => {
    const options = { timeout: LIMIT_MS, encoding: 'utf8', windowsHide: true } as const;
    const { stdout } = await promisify(execFile)(command, args, options);
    return stdout.trim();
  };
  try {
    const executable = locateUvExecutable(uvRuntimeDir);
    // Needed above all for a host that is not packaged, where locateUvExecutable returns a path
    // without looking whether a file is there.
    if (!existsSync(executable)) throw new Error(`uv, which runs the Python of plugins, is missing at ${executable}`);
    const version = await run(executable, ['--version']);
    const sha256 = sha256Hex(readFileSync(executable));
    const uvx = buildUvxCommand(['--help'], { uvRuntimeDir });
    await run(uvx.command, uvx.args);
    return {
      uv: { executable, version, sha256 },
      uvx: { executable: uvx.command, args: uvx.args, ok: true },
      temporaryCacheRemoved: true,
    };
  } finally {
    // Runs after the report is built but before it is handed over. If the removal throws, that
    // error replaces the report, so temporaryCacheRemoved reaches a caller only when it is true.
    rmSync(uvRuntimeDir, { recursive: true, force: true });
  }
}
