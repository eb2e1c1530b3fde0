// Skills that come with the application bring scripts. An agent may read those wherever it works, as long as they are
// exactly the ones that were there when the application started.
import { lstatSync, realpathSync } from 'node:fs';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import { getConfiguredHostResources, type HostResources } from '../../composition/host-resources.ts';
import { SHA256_HEX_PATTERN, sha256Hex } from '../../files/digest.ts';
import { type FileIdentity, sameFileIdentity } from '../../files/file-identity.ts';
import { readStableRegularFileUtf8 } from '../../secrets/stable-read.ts';

export interface HostSkillScripts {
  /** The program that runs them. */
  readonly executable: string;
  readonly bundledScriptsDirectory: string;
  /**
   * Set only when the folder was a directory and its manifest could be read. Without it
   * isVerifiedHostSkillScript refuses every path.
   */
  readonly pin?: FileIdentity & { readonly manifestDigest: string };
}

const SCRIPT_NAME = /^[a-z][a-z\d-]*\.mjs$/;
const MANIFEST = 'manifest.json';
const MANIFEST_BYTES = 64 * 1024;
const SCRIPT_BYTES = 4 * 1024 * 1024;

/**
 * Keyed by the resources object, so the pin is taken at the first call for that object and every
 * later check compares the disk with that same pin.
 */
const known = new WeakMap<HostResources, HostSkillScripts>();

export function hostSkillScripts(
  resources: HostResources | undefined = getConfiguredHostResources(),
): HostSkillScripts | undefined {
  if (!resources) return undefined;
  let scripts = known.get(resources);
  if (!scripts) {
    scripts = Object.freeze(findScripts(resources));
    known.set(resources, scripts);
  }
  return scripts;
}

function findScripts({ resourcePath, isPackaged }: HostResources): HostSkillScripts {
  const named = isPackaged ? join(resourcePath, 'skill-scripts') : join(resourcePath, '..', 'dist', 'skill-scripts');
  // lstat does not follow links, so a link in the folder's place is no directory and gets no pin.
  // With bigint, dev and ino stay exact where a number would round them.
  const status = lstatSync(named, { bigint: true, throwIfNoEntry: false });
  const executable = process.execPath;
  if (!status?.isDirectory()) return { executable, bundledScriptsDirectory: named };
  const bundledScriptsDirectory = realpathSync(named);
  try {
    const manifest = readWhole(join(bundledScriptsDirectory, MANIFEST), MANIFEST_BYTES);
    const { dev, ino } = status;
    return { executable, bundledScriptsDirectory, pin: { dev, ino, manifestDigest: sha256Hex(manifest) } };
  } catch {
    return { executable, bundledScriptsDirectory }; // none of them counts as the application's own
  }
}

/** A second name of a file could be changed elsewhere. */
function readWhole(path: string, maxBytes: number): string {
  const text = readStableRegularFileUtf8(path, maxBytes, path);
  if (text === null || lstatSync(path).nlink !== 1) throw new Error(`${path} is no single file`);
  return text;
}

/** In both spellings: as the folder is named, and as it is found. */
export function hostScriptFolders(): string[] {
  const resources = getConfiguredHostResources();
  const found = hostSkillScripts(resources)?.bundledScriptsDirectory;
  if (!resources || found === undefined) return [];
  // Unpackaged, a resourcePath of /app/res gives /app/dist/skill-scripts. The Set below leaves one
  // entry when both spellings agree.
  const named = join(resources.resourcePath, ...(resources.isPackaged ? [] : ['..', 'dist']), 'skill-scripts');
  return [...new Set([named, found])];
}

export function isVerifiedHostSkillScript(path: string, scripts = hostSkillScripts()): boolean {
  try {
    if (!scripts?.pin || !isAbsolute(path)) return false;
    const { bundledScriptsDirectory: folder, pin } = scripts;
    const name = relative(folder, path);
    // For a file outside the folder or deeper in it, relative gives a name with a separator, such
    // as ../x.mjs or sub/x.mjs, which the pattern refuses. Joining again refuses other spellings:
    // folder/./x.mjs has the name x.mjs but differs from folder/x.mjs.
    if (!SCRIPT_NAME.test(name) || path !== join(folder, name)) return false;
    const status = lstatSync(folder, { bigint: true });
    // A folder that was replaced since the pin was taken has another identity, even under the same
    // name.
    if (!status.isDirectory() || !sameFileIdentity(status, pin)) return false;
    const script = readWhole(path, SCRIPT_BYTES);
    if (realpathSync(dirname(path)) !== realpathSync(folder)) return false;
    const manifestText = readWhole(join(folder, MANIFEST), MANIFEST_BYTES);
    // The digests below count only if the manifest is still the text that was pinned. A script
    // changed together with its manifest entry therefore fails here.
    if (sha256Hex(manifestText) !== pin.manifestDigest) return false;
    const manifest: unknown = JSON.parse(manifestText);
    if (!isRecord(manifest) || manifest.version !== 1 || !isRecord(manifest.scripts)) return false;
    const digest = Object.hasOwn(manifest.scripts, name) ? manifest.scripts[name] : undefined;
    return typeof digest === 'string' && SHA256_HEX_PATTERN.test(digest) && digest === sha256Hex(script);
  } catch {
    // A missing file, a second hard link or broken JSON means "not verified"; callers get no
    // error.
    return false;
  }
}
