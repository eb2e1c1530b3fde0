// Channels of the audit log and data-loss prevention.
import type { CHANNELS } from '../channels.ts';

/**
 * Each field is optional, so `{}` is a valid filter, though the argument itself must be passed.
 * `limit` and `offset` page through the rows: limit 10 with offset 20 asks for rows 21 to 30.
 */
export interface AuditSearchFilter {
  dateFrom?: string;
  dateTo?: string;
  type?: string;
  textSearch?: string;
  limit?: number;
  offset?: number;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    /** The newest rows first. */
    [CHANNELS.audit.search]: {
      args: [filter: AuditSearchFilter];
      answer: { entries: Record<string, unknown>[]; total: number };
    };
    [CHANNELS.audit.stats]: {
      args: [days: number];
      answer: { totalByType: Record<string, number>; totalByDay: Record<string, number>; sensitiveOps: number };
    };
    [CHANNELS.dlp.stats]: {
      /**
       * May be left out here, while audit.stats requires its `days`.
       */
      args: [days?: number];
      answer: {
        totalHits: number;
        byKind: Record<string, number>;
        byDay: Record<string, number>;
        topPatterns: { kind: string; count: number }[];
      };
    };
  }
}
