// Where the built program finds what it ships beside itself.
import { existsSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { BRIDGE_SCRIPT_BUNDLES } from './bridge-script-bundles.ts';

export interface RuntimePaths {
  /** The folder of the bridge scripts, above the one of the main process. */
  distSrcDir: string;
  mainDir: string;
  distRoot: string;
  projectRoot: string;
}

const MAIN_ENTRY = 'main.cjs';

export function resolveRuntimePathsFromModuleUrl(
  moduleUrl: string,
  exists: (file: string) => boolean = existsSync,
): RuntimePaths {
  const start = path.dirname(fileURLToPath(moduleUrl));
  for (let folder = start; ; folder = path.dirname(folder)) {
    const mainDir = path.join(folder, 'main');
    const hasBridge = exists(path.join(folder, BRIDGE_SCRIPT_BUNDLES.main.shippedFile));
    // A build without windows ships no bridge scripts.
    const isHeadless = () => exists(path.join(mainDir, 'headless-manifest.json'));
    if (exists(path.join(mainDir, MAIN_ENTRY)) && (hasBridge || isHeadless())) {
      const distRoot = path.dirname(folder);
      return { distSrcDir: folder, mainDir, distRoot, projectRoot: path.dirname(distRoot) };
    }
    if (folder === path.dirname(folder)) break;
  }
  const above = path.dirname(start);
  const root = path.dirname(above);
  return { distSrcDir: above, mainDir: start, distRoot: root, projectRoot: root };
}

const paths = resolveRuntimePathsFromModuleUrl(import.meta.url);

export const { mainDir, projectRoot } = paths;

export const runtimeAssetPath = (...segments: string[]): string => path.join(paths.distSrcDir, ...segments);

/** The documents of the windows, as the desktop shell serves them. */
export const pagesPath = (): string => path.join(paths.distRoot, 'pages');

/** Whether a missing script matters is for whoever opens the window. */
export function resolveBridgeScript(role: keyof typeof BRIDGE_SCRIPT_BUNDLES): { path: string; sandbox: boolean } {
  const { shippedFile, sandbox } = BRIDGE_SCRIPT_BUNDLES[role];
  return { path: runtimeAssetPath(shippedFile), sandbox };
}
