import { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import type { CompositionModule } from '../module.ts';

declare module '../service-map.ts' {
  interface ServiceMap {
    /** What the host did is written down from here on. */
    bootAuditLogger: AuditLogger;
    auditLogger: AuditLogger;
  }
}

export const auditNotifications: CompositionModule = {
  name: 'audit-notifications',
  boot() {
    const auditLogger = new AuditLogger();
    return { bootAuditLogger: auditLogger, auditLogger };
  },
  stops: { 'audit-logger': ({ auditLogger }) => auditLogger?.close() },
};
