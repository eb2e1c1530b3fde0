/*
 * Turns two settings into a login item of the system and reports what came of it.
 * applyLaunchAtStartup writes the item and then hands over to readLaunchAtStartup, so the answer
 * tells the stored state and not the request. Neither touches the item in an unpackaged run, and
 * both reach it only through StartupLaunchDeps.
 */
import type { LoginItemState } from '../../desktop/login-item.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { createLogger } from '../logging/logger.ts';

// The application may start with the user's session, and stay out of sight then. Windows passes that on as an argument;
// macOS only tells that the session started us.
const log = createLogger('startup-launch');

export const HIDDEN_START = '--start-hidden';

export interface LaunchAtStartupSettings {
  readonly launchAtStartup: boolean;
  readonly launchMinimized: boolean;
}

export interface LaunchAtStartupStatus {
  readonly openAtLogin: boolean;
  readonly openAsHidden: boolean;
  /** This very process was started by the login item, and shall stay out of sight. */
  readonly wasOpenedAsHidden: boolean;
  /** The platform honours these settings. */
  readonly applied: boolean;
  /**
   * Present only when applied is false. A failed write is told as platform-unsupported whatever
   * the error was; the error itself goes to the log.
   */
  readonly reason?: 'dev-unpackaged' | 'platform-unsupported';
}

export interface StartupLaunchDeps {
  readonly isPackaged: boolean;
  readonly platform: NodeJS.Platform;
  readonly setLoginItemSettings: (item: { openAtLogin: boolean; args?: readonly string[] }) => Promise<void>;
  readonly getLoginItemSettings: () => Promise<LoginItemState>;
  readonly argv: readonly string[];
  /**
   * Matters on darwin alone, where the stored item does not tell whether the start shall be
   * hidden.
   */
  readonly launchMinimized: boolean;
}

const notApplied = (reason: LaunchAtStartupStatus['reason']): LaunchAtStartupStatus => ({
  openAtLogin: false,
  openAsHidden: false,
  wasOpenedAsHidden: false,
  applied: false,
  reason,
});

export async function applyLaunchAtStartup(
  { launchAtStartup, launchMinimized }: LaunchAtStartupSettings,
  deps: StartupLaunchDeps,
): Promise<LaunchAtStartupStatus> {
  if (!deps.isPackaged) {
    log.info(
      'startup-launch: skipped in dev (unpackaged) — launchAtStartup=%s launchMinimized=%s',
      launchAtStartup,
      launchMinimized,
    );
    return notApplied('dev-unpackaged');
  }
  // An item that is switched off gets an empty list even if launchMinimized is set. Off win32 the
  // list is not passed at all, because spreading false adds no key.
  const args = launchAtStartup && launchMinimized ? [HIDDEN_START] : [];
  try {
    await deps.setLoginItemSettings({ openAtLogin: launchAtStartup, ...(deps.platform === 'win32' && { args }) });
  } catch (error) {
    log.warn('startup-launch: setLoginItemSettings failed: %s', errorMessageOf(error));
    return notApplied('platform-unsupported');
  }
  // The deps may still carry the earlier launchMinimized. Without this override darwin would
  // report openAsHidden by the old wish.
  return readLaunchAtStartup({ ...deps, launchMinimized });
}

export async function readLaunchAtStartup(deps: StartupLaunchDeps): Promise<LaunchAtStartupStatus> {
  const { isPackaged, platform, argv, launchMinimized } = deps;
  if (!isPackaged) return notApplied('dev-unpackaged');
  const { openAtLogin, wasOpenedAtLogin = false, launchItems } = await deps.getLoginItemSettings();
  const wasStartedHidden = argv.includes(HIDDEN_START);
  if (platform === 'win32') {
    // A list from the system decides, even an empty one: with the item off, [] gives false
    // although this process may have been started with the argument. Only when there is no list
    // does the argument of this process stand in for it.
    const openAsHidden = launchItems?.some(({ args }) => args.includes(HIDDEN_START)) ?? wasStartedHidden;
    return { openAtLogin, openAsHidden, wasOpenedAsHidden: wasStartedHidden, applied: true };
  }
  // Linux can therefore report applied: true and still openAsHidden: false. There only the
  // argument makes wasOpenedAsHidden true.
  const hidesItself = platform === 'darwin' && launchMinimized;
  const isSupported = platform === 'darwin' || platform === 'linux';
  return {
    openAtLogin,
    openAsHidden: openAtLogin && hidesItself,
    wasOpenedAsHidden: (wasOpenedAtLogin && hidesItself) || wasStartedHidden,
    applied: isSupported,
    ...(!isSupported && { reason: 'platform-unsupported' }),
  };
}
