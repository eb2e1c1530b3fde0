/*
 * Brings up both audit writers at boot: the event stream first, then the daily logger with its
 * permission chain. A chain that can't be opened is logged and shown to the user, and boot goes
 * on. Rotation runs once straight away and then every hour, and its failures are only logged as
 * warnings.
 */
import { join } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { type BootstrapContext, need } from '../../composition/service-map.ts';
import { displayPath } from '../../home/display-path.ts';
import type { SystemNotice } from '../../home/home-notices.ts';
import { qorHome } from '../../home/qor-home.ts';
import { createLogger } from '../../logging/logger.ts';
import { createHostSecretStore } from '../../secrets/host-secret-store.ts';
import { AuditLogger } from './audit-logger.ts';
import { AuditService } from './audit-service.ts';
import { ensureAuditSecret } from './hmac-chain.ts';
import type { AuditRestart } from './restart-day.ts';

const log = createLogger('audit');

const ROTATE_EVERY_MS = 60 * 60 * 1000;

export interface AuditServices {
  /** What the host did is written down from here on. */
  bootAuditLogger: AuditLogger;
  /**
   * The same object as the boot logger, under a second name.
   */
  auditLogger: AuditLogger;
  auditService: AuditService;
}

export async function startAudit(
  context: BootstrapContext,
  notify: (notice: SystemNotice) => void,
): Promise<AuditServices> {
  const { settingsService } = need(context, 'settingsService');
  const { encryption } = context.host;
  const auditService = new AuditService();
  await auditService.start();
  const auditLogger = new AuditLogger();
  // Listens before the chain is opened, so a restart found during the opening is logged at once.
  auditLogger.onPermissionAuditRestarted(({ date, reason, file }) =>
    log.error({ date, reason, file }, 'the permission audit of a day was put aside'),
  );
  try {
    // Passed as a function, so that each request for the keys opens the store afresh. The secret
    // and the seals come from the same store, and a store without a secret gets a new one here.
    await auditLogger.openPermissionAuditChain(async () => {
      const seals = await createHostSecretStore(encryption);
      return { secret: ensureAuditSecret(seals), seals };
    });
  } catch (error) {
    // A locked keyring or a full disk must not keep the user out. Until it is over, tools are refused with this reason.
    log.error('boot: the permission audit is not ready: %s', errorMessageOf(error));
    notify(auditClosedNotice(errorMessageOf(error)));
  }

  const rotate = async () => {
    try {
      // Read in each round, so changed limits hold from the next rotation without a restart.
      const { auditRotationMaxBytes: maxBytes, auditRetentionDays: retentionDays } = settingsService.get('audit');
      await auditLogger.rotateAndPrune({ maxBytes, retentionDays });
    } catch (error) {
      log.warn('rotateAndPrune failed: %s', errorMessageOf(error));
    }
  };
  // Boot does not wait for the first round. Errors are caught inside, so the dropped promise does
  // not reject over a failed rotation.
  void rotate();
  setInterval(() => void rotate(), ROTATE_EVERY_MS).unref();
  return { bootAuditLogger: auditLogger, auditLogger, auditService };
}

/**
 * Without a file there is nothing to point the user to, so that text gives the date alone.
 */
export const auditRestartNotice = ({ date, file }: AuditRestart): SystemNotice => ({
  kind: 'system',
  title: t('be_permissionAudit.restartedTitle'),
  body:
    file === undefined
      ? t('be_permissionAudit.emptiedBody', { date })
      : t('be_permissionAudit.restartedBody', { date, file }),
  bypassFocusGate: true,
  sticky: true,
});

/**
 * Gives the user both the error's own message and the folder of the secrets, in its display form.
 */
const auditClosedNotice = (reason: string): SystemNotice => ({
  kind: 'system',
  title: t('be_permissionAudit.closedTitle'),
  body: t('be_permissionAudit.closedBody', { reason, folder: displayPath(join(qorHome(), 'secrets')) }),
  bypassFocusGate: true,
  sticky: true,
});
