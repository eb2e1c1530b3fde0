/*
 * Registers two channels, one that restarts the application and one that reports versions,
 * platform and data path. A restart passes a row of checks, and a refusal is audited before it is
 * answered. A flag in the closure of the registration outlives the single request and keeps a
 * second restart from starting.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { DesktopShell } from '../../../desktop/shell.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import type { DesktopHostServices } from '../../composition/host-services.ts';
import { APP_VERSION } from '../../release/app-version.ts';
import type { SecretProtection } from '../../secrets/desktop-key.ts';
import { auditRefusedChannel } from '../guards.ts';
import type { Ipc } from '../handle.ts';

/**
 * Declaration merging adds these members to the shared interface, next to the code that reads
 * them.
 */
declare module '../../composition/host-services.ts' {
  interface DesktopHostServices {
    readonly about: Pick<DesktopShell, 'shellVersion' | 'engineVersion' | 'userDataPath'>;
    readonly secretProtection?: SecretProtection;
  }
}

interface AppNeeds extends Pick<Ipc, 'handle'> {
  /**
   * The type is taken from the function that receives the logger, so the two cannot drift apart.
   */
  readonly auditLogger?: Parameters<typeof auditRefusedChannel>[0];
  readonly relaunchApp?: () => void;
  readonly desktop?: Pick<DesktopHostServices, 'about' | 'secretProtection'>;
  /** Work that a restart would leave half done. Each is absent until its subsystem is there. */
  readonly isPluginInstallInProgress?: () => boolean;
  readonly isUpdateInstallInProgress?: () => boolean;
}

/**
 * Messages of relaunchApp that are passed on as they are. Others, such as "no disk", become
 * relaunch-failed, so their text does not reach the page.
 */
const TOLD = ['relaunch-unsupported', 'relaunch-in-progress'];

export function registerAppIpc(context: AppNeeds): void {
  const { handle, desktop } = context;
  let isRelaunching = false;

  handle(CHANNELS.app.relaunch, { senders: 'main', intent: 'payload', auditIntent: true }, (sender) => {
    const refuse = (error: string) => {
      auditRefusedChannel(context.auditLogger, CHANNELS.app.relaunch, sender, error);
      return { ok: false as const, error };
    };
    if (isRelaunching) return refuse('relaunch-in-progress');
    // An absent check yields undefined and does not block. When several reasons hold, the first in
    // this order is the one told.
    if (context.isPluginInstallInProgress?.()) return refuse('plugin-install-in-progress');
    if (context.isUpdateInstallInProgress?.()) return refuse('update-install-in-progress');
    if (!context.relaunchApp) return refuse('relaunch-unsupported');
    // Nothing clears the flag after a successful call, so later requests get relaunch-in-progress.
    isRelaunching = true;
    try {
      context.relaunchApp();
      return { ok: true };
    } catch (error) {
      const reason = errorMessageOf(error);
      // If relaunchApp itself says that a restart is running, the flag stays set. After another
      // failure it is cleared, so the user can try again.
      isRelaunching = reason === 'relaunch-in-progress';
      return refuse(TOLD.includes(reason) ? reason : 'relaunch-failed');
    }
  });

  handle(CHANNELS.app.info, {}, () => {
    // Without a desktop these become empty texts, so the fields are still present in the answer,
    // while secretProtection is left out.
    const { shellVersion = '', engineVersion = '', userDataPath = '' } = desktop?.about ?? {};
    return {
      version: APP_VERSION,
      shellVersion,
      runtimeVersion: process.versions.node,
      engineVersion,
      scriptEngineVersion: '', // the browser's own, which it does not tell
      platform: process.platform,
      arch: process.arch,
      userDataPath,
      ...(desktop?.secretProtection && { secretProtection: desktop.secretProtection }),
    };
  });
}
