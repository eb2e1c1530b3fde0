/*
 * Turns what earlier stages learned about the home into notices for the user: unreadable settings,
 * a failure of the secrets, the outcome of the preconditions. It also subscribes to restarts of
 * the permission audit, whose notice may come at any later time. Without a notification service it
 * does nothing, and no delivery is awaited, so the boot goes on meanwhile.
 */
import { errorMessageOf } from '../../../shared/error-message.ts';
import { configurationFilePath } from '../../home/configuration/configuration-directory.ts';
import {
  notifyHomeOutcome,
  type NoticeContext,
  secretsNotice,
  unreadableSettingsNotice,
} from '../../home/home-notices.ts';
import type { HomeOutcome } from '../../home/home-preconditions.ts';
import { createLogger } from '../../logging/logger.ts';
import { auditRestartNotice } from '../../permissions/audit/audit-stage.ts';
import { secretKeyFolder } from '../../secrets/desktop-key.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  // Merged into the givens and not the services, because it is known before the first stage.
  interface BootGivens {
    // What the home's preconditions found and changed, still to be told to the user.
    readonly homeOutcome?: HomeOutcome;
  }
}

const log = createLogger('home');

// The home is settled before there is anything that could show a notice.
export const homeNotices: CompositionModule = {
  name: 'home-notices',
  boot(context) {
    const { notificationService } = context;
    if (!notificationService) return;
    const deliver: NoticeContext['deliver'] = (notice) => notificationService.deliver(notice);
    context.auditLogger?.onPermissionAuditRestarted((restart) => void deliver(auditRestartNotice(restart)));
    const { settingsService } = context;
    if (settingsService?.isUnreadable) void deliver(unreadableSettingsNotice(settingsService.settingsPath));
    // The path that the notice names comes from the settings service, so both are needed.
    if (context.secretsFailure && settingsService) {
      const path = configurationFilePath(settingsService.secretsPath);
      const notice = secretsNotice(context.secretsFailure, path, secretKeyFolder());
      // Not every failure has to yield a notice.
      if (notice) void deliver(notice);
    }
    if (!context.homeOutcome) return;
    // Nobody awaits this promise, so its rejection is caught here and costs a log line, not the
    // boot.
    notifyHomeOutcome(context.homeOutcome, { isDesktop: context.mode === 'desktop', deliver }).catch((error: unknown) =>
      log.warn('boot: a notice about the home was not shown: %s', errorMessageOf(error)),
    );
  },
};
