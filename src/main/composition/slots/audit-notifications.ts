/*
 * Builds the notification service first and then starts the audit, which gets a callback that
 * fires its notices through that service. Settings must come from an earlier stage, while the
 * desktop may be absent. The notification service and what the audit start yields join the context
 * together. The two audit members are released under their closing names, and either may be
 * missing if the boot ended early.
 */
import { t } from '../../../i18n/runtime.ts';
import { NotificationService } from '../../notifications/notification-service.ts';
import { type AuditServices, startAudit } from '../../permissions/audit/audit-stage.ts';
import { lastFocusedAppWindow, mainWindow } from '../../windows/app-windows.ts';
import type { CompositionModule } from '../module.ts';
import { need } from '../service-map.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends AuditServices {
    notificationService: NotificationService;
  }
}

export const auditNotifications: CompositionModule = {
  name: 'audit-notifications',
  async boot(context) {
    const { settingsService } = need(context, 'settingsService');
    const notificationService = new NotificationService({
      desktop: context.desktop,
      // Asks the settings at each call instead of keeping the value from the boot.
      isDesktopAllowed: () => settingsService.get('alerts').osNotificationsEnabled,
      showWindow() {
        // With neither window there is nothing to show, and the caller gets undefined.
        const window = lastFocusedAppWindow() ?? mainWindow();
        window?.show();
        return window;
      },
    });
    tellOfNewDocuments(notificationService, context.qorHomeDocUpgradeMarkers ?? []);
    return { ...(await startAudit(context, (notice) => notificationService.fire(notice))), notificationService };
  },
  stops: {
    'audit-logger': ({ auditLogger }) => auditLogger?.close(),
    'audit-service': ({ auditService }) => auditService?.stop(),
  },
};

function tellOfNewDocuments(service: NotificationService, markers: readonly { readonly markerPath: string }[]): void {
  const [first] = markers;
  if (!first) return;
  // One marker is named by its path, so `a.md` gives `~/.qor/a.md`; three give the translated
  // plural with count 3.
  const markerSummary =
    markers.length === 1 ? `~/.qor/${first.markerPath}` : t('be_boot.upgradeMarkersPlural', { count: markers.length });
  const body = t('be_boot.upgradeNotificationBody', { markerSummary });
  service.fire({ kind: 'system', title: t('be_boot.upgradeNotificationTitle'), body });
}
