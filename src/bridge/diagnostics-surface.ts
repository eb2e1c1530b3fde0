/*
 * Groups the read-outs of diagnostics, logs, audit and statistics by area, each a plain request to
 * the main process. It takes only invoke, so nothing here pushes updates and callers must ask
 * again for newer figures.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { AuditSearchFilter } from '../contract/types/audit.ts';
import type { DiagnosticsRequest } from '../contract/types/diagnostics.ts';
import type { Channels } from './channels.ts';

const { audit, dev, diagnostics, dlp, logs } = CHANNELS;

/** What the application has recorded about itself. */
export const diagnosticsSurface = ({ invoke }: Channels) => ({
  diagnostics: {
    export: (request?: DiagnosticsRequest) => invoke(diagnostics.export, request),
    crashList: () => invoke(diagnostics.crashList),
  },
  logs: {
    tail: (request?: { lines?: number; level?: string }) => invoke(logs.tail, request),
  },
  dlp: {
    // The number of days may be left out here and then travels as undefined, while the audit
    // statistics below require it.
    getStats: (days?: number) => invoke(dlp.stats, days),
  },
  audit: {
    search: (filter: AuditSearchFilter) => invoke(audit.search, filter),
    getStats: (days: number) => invoke(audit.stats, days),
  },
  /** Answered by builds for development alone. */
  dev: {
    // Null is a permitted value distinct from a number, and it is passed on unchanged.
    setPreflightOverride: (tokens: number | null) => invoke(dev.setPreflightOverride, tokens),
    getPreflightStatus: () => invoke(dev.getPreflightStatus),
  },
});
