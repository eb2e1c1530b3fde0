/*
 * Registers the channels for searching the audit log, counting its rows and reading redaction
 * statistics. Arguments are checked before the logs are touched, and because the handlers are
 * async, a bad one becomes a rejected promise.
 */
import { CHANNELS } from '../../../contract/channels.ts';
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { getDlpStats } from '../../permissions/audit/dlp-stats.ts';
import type { Ipc } from '../handle.ts';
import { dayCount, parseAuditFilter } from './audit-filter.ts';

interface AuditNeeds extends Pick<Ipc, 'handle'> {
  readonly auditLogger: Pick<AuditLogger, 'search' | 'getStats' | 'flush'>;
}

const USUAL_DAYS = 7;

export function registerAuditIpc({ handle, auditLogger }: AuditNeeds): void {
  handle(CHANNELS.audit.search, {}, async (_sender, filter) => auditLogger.search(parseAuditFilter(filter)));
  handle(CHANNELS.audit.stats, {}, async (_sender, days) => auditLogger.getStats(dayCount(days)));
  // The default applies only when the argument is left out. The channel above has none and refuses
  // a missing number.
  handle(CHANNELS.dlp.stats, {}, async (_sender, days = USUAL_DAYS) => {
    const count = dayCount(days);
    await auditLogger.flush(); // what was redacted a moment ago counts
    return getDlpStats(count);
  });
}
