// Whether this process is an installed application, and what that leaves of the development switches. Load it before
// the environment is cleaned: it remembers which forbidden variables were there.
import { isDevelopmentOnlyEnvVar, readDevelopmentOnlyEnvVar } from '../shared/development-env-policy.ts';
import type { Environment } from '../shared/host-process.ts';

const bootSnapshot: ReadonlySet<string> = new Set(Object.keys(process.env).filter(isDevelopmentOnlyEnvVar));

let configured: boolean | undefined;

export function setIsPackaged(packaged: boolean): void {
  configured = packaged;
}

/** A process that nobody configured trusts as little as an installed one. */
export function getIsPackaged(): boolean {
  return configured ?? true;
}

export function isConfigured(): boolean {
  return configured !== undefined;
}

export function readDevelopmentEnvVar(
  name: string,
  environment: Environment = process.env,
  packaged = getIsPackaged(),
): string | undefined {
  return readDevelopmentOnlyEnvVar(name, environment, packaged);
}

export function isDevModeUnlocked(packaged = getIsPackaged()): boolean {
  return !packaged && (process.env['QOR_DEV'] === '1' || devPluginReloadEnabled(packaged));
}

export function devPluginReloadEnabled(packaged = getIsPackaged()): boolean {
  return !packaged && process.env['QOR_DEV_RELOAD'] === '1';
}

export function shouldWarnPackagedFlagsIgnored(packaged = getIsPackaged()): boolean {
  return packaged && bootSnapshot.size > 0;
}

export function tamperedVarsAtBoot(): string[] {
  return [...bootSnapshot];
}

/** For the log of an installed application, once at its start; nothing when the environment was clean. */
export function ignoredFlagsWarning(packaged = getIsPackaged()): string | undefined {
  if (!shouldWarnPackagedFlagsIgnored(packaged)) return undefined;
  return `Forbidden development/test env ignored in packaged build: ${tamperedVarsAtBoot().join(', ')}`;
}

export interface ShellProcessFacts {
  /** Only a process inside the desktop application has one. */
  shellVersion?: string;
  /** The shell was pointed at a folder of sources instead of its own application. */
  startedFromSourceFolder?: boolean;
}

export function isPackagedShellProcess({ shellVersion, startedFromSourceFolder = false }: ShellProcessFacts): boolean {
  return shellVersion !== undefined && !startedFromSourceFolder;
}
