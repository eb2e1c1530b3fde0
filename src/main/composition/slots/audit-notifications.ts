import { type AuditServices, startAudit } from '../../permissions/audit/audit-stage.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap extends AuditServices {}
}

export const auditNotifications: CompositionModule = {
  name: 'audit-notifications',
  boot: startAudit,
  stops: {
    'audit-logger': ({ auditLogger }) => auditLogger?.close(),
    'audit-service': ({ auditService }) => auditService?.stop(),
  },
};
