// For each machine that Qor runs on, the build of uv that it carries: the tool that runs Python packages for plugins.
// Nothing is imported here, so that scripts can read it before anything is built.

export interface UvTarget {
  /**
   * Platform and architecture joined by a hyphen, such as linux-arm64. It is the key of the lookup
   * by directory.
   */
  readonly dir: string;
  readonly platform: string;
  readonly arch: string;
  readonly bin: string;
  readonly archive: string;
  readonly type: 'tar.gz' | 'zip';
}

export type PinnedUvTarget = UvTarget & { readonly archiveSha256: string };

/**
 * Both the list and its rows are frozen, as all callers share them. The order of the rows carries
 * over to the directories named in an error and to the pinned list.
 */
export const UV_TARGETS: readonly UvTarget[] = Object.freeze(
  (
    [
      ['darwin', 'arm64', 'uv', 'uv-aarch64-apple-darwin.tar.gz', 'tar.gz'],
      ['win32', 'x64', 'uv.exe', 'uv-x86_64-pc-windows-msvc.zip', 'zip'],
      ['linux', 'x64', 'uv', 'uv-x86_64-unknown-linux-gnu.tar.gz', 'tar.gz'],
      ['linux', 'arm64', 'uv', 'uv-aarch64-unknown-linux-gnu.tar.gz', 'tar.gz'],
    ] as const
  ).map(([platform, arch, bin, archive, type]) =>
    Object.freeze({ dir: `${platform}-${arch}`, platform, arch, bin, archive, type }),
  ),
);

/**
 * Derived from the table, like the map below, so a new row needs no second entry.
 */
export const SUPPORTED_UV_TARGET_DIRS: readonly string[] = UV_TARGETS.map(({ dir }) => dir);
export const UV_TARGET_BY_DIR: ReadonlyMap<string, UvTarget> = new Map(
  UV_TARGETS.map((target) => [target.dir, target]),
);

export function getUvTargetByDir(dir: string): UvTarget {
  const target = UV_TARGET_BY_DIR.get(dir);
  if (target) return target;
  throw new Error(`Unknown uv target '${dir}'. Known targets: ${SUPPORTED_UV_TARGET_DIRS.join(', ')}`);
}

/**
 * Both values must match within one row. win32 and arm64 each occur in the table, yet the pair is
 * refused.
 */
export function resolveUvTarget(platform: string, arch: string): UvTarget {
  const target = UV_TARGETS.find((candidate) => candidate.platform === platform && candidate.arch === arch);
  if (target) return target;
  throw new Error(`지원하지 않는 플랫폼/아키텍처: ${platform}/${arch}`);
}

export type InstallerTarget = UvTarget & { readonly archFlag: '--arm64' | '--x64' };

/**
 * The installer's name decides the platform of the build. Only mac looks at the platform argument;
 * linux and win put their own in its place, so an installer can be prepared on another system.
 */
export function installerUvTargetFor(installer: string, platform: string, arch: string): InstallerTarget {
  switch (installer) {
    case 'mac':
      if (platform !== 'darwin' || arch !== 'arm64') {
        throw new Error('Qor macOS installers support Apple Silicon only; Intel macOS builds are not supported.');
      }
      return { ...resolveUvTarget(platform, arch), archFlag: '--arm64' };
    case 'linux':
      // An architecture without a Linux row throws inside the spread, before the flag is chosen.
      // The second flag is therefore reached with x64 alone.
      return { ...resolveUvTarget('linux', arch), archFlag: arch === 'arm64' ? '--arm64' : '--x64' };
    case 'win':
      // x64 is the one architecture with a Windows row, so the flag needs no choice.
      return { ...resolveUvTarget('win32', arch), archFlag: '--x64' };
    default:
      throw new Error(`Unknown installer target: ${installer}`);
  }
}

/** Adds the digests of one release, by the names of its archives. What is downloaded is compared with them. */
export function pinUvTargets(digests: Readonly<Record<string, string>>): readonly PinnedUvTarget[] {
  // The first bad digest in table order throws, so a caller gets a full list or none. Digests for
  // archives outside the table are ignored.
  return UV_TARGETS.map((target) => {
    const archiveSha256 = digests[target.archive] ?? '';
    // An archive that has no digest fails here too, just as one with capitals or a wrong length
    // does.
    if (!/^[0-9a-f]{64}$/.test(archiveSha256)) {
      throw new Error(`UV_TARGETS malformed: ${target.dir} archiveSha256 is not lowercase 64-char hex`);
    }
    return Object.freeze({ ...target, archiveSha256 });
  });
}
