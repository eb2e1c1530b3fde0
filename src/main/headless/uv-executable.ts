/*
 * Finds the uv executable for the running platform and builds commands for it. A packaged host
 * reads the expected digest from uv.meta.json, returns an installed copy that still has it, and
 * otherwise unpacks the archive anew. A host that is not packaged uses the file in its resources
 * as it lies there. Nothing is remembered between calls, so each one repeats the lookup and, when
 * packaged, the comparison.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { resolveUvTarget, type UvTarget } from '../../shared/uv-targets.ts';
import { getHostResources } from '../composition/host-resources.ts';
import { OWNER_ONLY_FILE, OWNER_ONLY_FOLDER } from '../files/atomic-write.ts';
import { sha256Hex, SHA256_HEX_PATTERN } from '../files/digest.ts';

// uv lies packed in the resources of an installed application. It is unpacked to a folder named after its digest, and
// compared with it each time: what a plugin runs must be what was shipped.

export function locateUvExecutable(uvRuntimeDir: string): string {
  const { resourcePath, isPackaged } = getHostResources();
  const target = resolveUvTarget(process.platform, process.arch);
  const folder = join(resourcePath, 'uv', target.dir);
  // Only the packaged branch checks the file; the other returns a path that may not exist.
  return isPackaged ? installPackagedUv(folder, target, uvRuntimeDir) : join(folder, target.bin);
}

/**
 * "uv tool run" is the long form of uvx, so ['--help'] becomes uv tool run --help.
 */
export const buildUvxCommand = (
  args: readonly string[],
  { uvRuntimeDir }: { uvRuntimeDir: string },
): { command: string; args: string[] } => ({
  command: locateUvExecutable(uvRuntimeDir),
  args: ['tool', 'run', ...args],
});

function installPackagedUv(folder: string, target: UvTarget, uvRuntimeDir: string): string {
  const digest = readDigest(join(folder, 'uv.meta.json'));
  // With the digest in the path, a release with another uv gets a folder of its own, and a copy
  // from an earlier one is left in place.
  const installed = join(uvRuntimeDir, target.dir, digest, target.bin);
  if (existsSync(installed)) {
    if (sha256Hex(readFileSync(installed)) === digest) return installed;
    // The altered copy goes before the archive is read, so it is not left behind if unpacking
    // fails. It also makes the write below create a new file, and only then does the mode given
    // there apply.
    rmSync(installed);
  }
  const archive = join(folder, `${target.bin}.gz`);
  if (!existsSync(archive)) throw new Error(`packaged uv archive not found: ${archive}`);
  const binary = gunzipSync(readFileSync(archive));
  const actual = sha256Hex(binary);
  // The digest is that of the unpacked program, not of the .gz file. Nothing is written until it
  // matches.
  if (actual !== digest) {
    throw new Error(`packaged uv binary SHA mismatch: expected ${digest}, got ${actual}: ${archive}`);
  }
  mkdirSync(dirname(installed), { recursive: true, mode: OWNER_ONLY_FOLDER });
  writeFileSync(installed, binary, { mode: OWNER_ONLY_FILE });
  if (process.platform !== 'win32') chmodSync(installed, OWNER_ONLY_FOLDER); // it is run by its owner alone
  return installed;
}

function readDigest(path: string): string {
  let meta: unknown;
  try {
    meta = JSON.parse(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new Error(`packaged uv metadata missing or unreadable: ${path}: ${errorMessageOf(error)}`, { cause: error });
  }
  // The value becomes a folder name as well as the expected digest, so its form is checked before
  // it is used for either. Metadata that is no record ends in the same error.
  const digest = isRecord(meta) ? meta.binarySha256 : undefined;
  if (typeof digest === 'string' && SHA256_HEX_PATTERN.test(digest)) return digest;
  throw new Error(`packaged uv metadata has invalid binarySha256: ${path}`);
}
