// Fetches the uv that an installer carries and puts it where the application looks for it, compared with the digest of its
// release. `node scripts/fetch-uv.mjs` does it for this machine, with "mac", "linux" or "win" for that installer.
//
// scripts/uv-release.json names the release: { "address": where its archives lie, "archives": { NAME: SHA-256 } }, copied
// from the list that uv publishes beside them. Without it nothing is fetched: what is run on users' machines is not guessed.
import { createHash } from 'node:crypto';
import { chmodSync, cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { gzipSync } from 'node:zlib';
import { installerUvTargetFor, pinUvTargets, resolveUvTarget } from '../src/shared/uv-targets.ts';
import { root, run } from './setup.mjs';

export async function fetchUv(target, release, resources) {
  const pinned = pinUvTargets(release.archives).find(({ dir }) => dir === target.dir);
  const response = await fetch(`${release.address.replace(/\/$/, '')}/${pinned.archive}`);
  if (!response.ok) throw new Error(`${pinned.archive} could not be fetched: status ${response.status}`);
  const archive = Buffer.from(await response.arrayBuffer());
  const digest = sha256(archive);
  if (digest !== pinned.archiveSha256)
    throw new Error(`${pinned.archive} is not the published one: its digest is ${digest}`);

  const work = mkdtempSync(join(tmpdir(), 'qor-uv-'));
  try {
    const file = join(work, pinned.archive);
    writeFileSync(file, archive);
    if (pinned.type === 'zip' && process.platform !== 'win32') run('unzip', ['-q', file, '-d', work]);
    else run('tar', ['-xf', file, '-C', work]);
    const unpacked = readdirSync(work, { recursive: true }).find((name) => basename(name) === pinned.bin);
    if (!unpacked) throw new Error(`${pinned.archive} holds no ${pinned.bin}`);
    place(join(work, unpacked), pinned, join(resources, 'uv', pinned.dir));
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

/** As it is for runs from the sources, packed and with its digest for installers. */
function place(binary, { bin }, folder) {
  const bytes = readFileSync(binary);
  mkdirSync(folder, { recursive: true });
  cpSync(binary, join(folder, bin));
  chmodSync(join(folder, bin), 0o755);
  writeFileSync(join(folder, `${bin}.gz`), gzipSync(bytes));
  writeFileSync(join(folder, 'uv.meta.json'), `${JSON.stringify({ binarySha256: sha256(bytes) })}\n`);
}

const sha256 = (bytes) => createHash('sha256').update(bytes).digest('hex');

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { platform, arch } = process;
  const [installer] = process.argv.slice(2);
  const target = installer ? installerUvTargetFor(installer, platform, arch) : resolveUvTarget(platform, arch);
  await fetchUv(target, readRelease(), join(root, 'resources'));
}

function readRelease() {
  const path = join(root, 'scripts', 'uv-release.json');
  try {
    return JSON.parse(readFileSync(path, 'utf8'));
  } catch (cause) {
    throw new Error(`${path} must name the release of uv, with the digests that it was published with`, { cause });
  }
}
