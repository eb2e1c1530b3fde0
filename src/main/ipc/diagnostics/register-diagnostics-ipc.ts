import { CHANNELS } from '../../../contract/channels.ts';
import { t } from '../../../i18n/runtime.ts';
import { addDaysToDayKey, dayKeyOf } from '../../../shared/day-key.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { logsDir } from '../../logging/log-files.ts';
import { createLogger } from '../../logging/logger.ts';
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import { DiagnosticsRedactor, redactForDiagnostics } from '../../permissions/dlp/redact-for-diagnostics.ts';
import type { SettingsService } from '../../settings/settings-service.ts';
import { parseDays } from '../audit/audit-filter.ts';
import type { Ipc } from '../handle.ts';
import { askWhereToSave, saveDocument, type SaveDialogs } from '../save-file.ts';
import { crashDumpsDir, listCrashDumps } from './crash-dumps.ts';
import { buildDiagnosticsBundle } from './diagnostics-bundle.ts';
import { tailLog } from './log-tail.ts';

interface DiagnosticsNeeds extends Pick<Ipc, 'handle'> {
  readonly settingsService: Pick<SettingsService, 'getAll' | 'readAllSecrets'>;
  readonly auditLogger: Pick<AuditLogger, 'search' | 'flush' | 'log'>;
  readonly desktop?: SaveDialogs['desktop'] & {
    readonly about?: { shellVersion: string; engineVersion: string; userDataPath: string };
  };
  /** What Windows can do for the sandbox; nothing on other systems. */
  readonly getWindowsSandboxStatus?: () => object | null;
}

const log = createLogger('diagnostics');

const USUAL_DAYS = 7;

export function registerDiagnosticsIpc(context: DiagnosticsNeeds): void {
  const { handle, settingsService, auditLogger } = context;
  const { diagnostics, logs } = CHANNELS;
  const dumpsFolder = () => context.desktop?.about && crashDumpsDir(context.desktop.about.userDataPath);
  /** Secrets that cannot be opened now cannot be looked for, but what has the form of one is still taken out. */
  const openRedactor = async () => new DiagnosticsRedactor(await settingsService.readAllSecrets().catch(() => []));

  handle(diagnostics.export, {}, async (sender, request: unknown) => {
    const options = isRecord(request) ? request : {};
    const { dateTo = dayKeyOf(Date.now()), dateFrom = addDaysToDayKey(dateTo, 1 - USUAL_DAYS) } = parseDays(options);
    const window = parseWindow(dateFrom, dateTo);
    try {
      const settings = settingsService.getAll();
      const includeCrashDumps = settings.diagnostics.includeCrashDumps && options.includeCrashDumps !== false;
      const { shellVersion = '', engineVersion = '' } = context.desktop?.about ?? {};
      const bundle = await buildDiagnosticsBundle({
        settings,
        auditLogger,
        redactor: await openRedactor(),
        logsFolder: logsDir(),
        crashDumpsFolder: dumpsFolder(),
        includeCrashDumps,
        window,
        runtime: { shell: shellVersion, script: process.versions.node, engine: engineVersion },
        sandboxStatus: context.getWindowsSandboxStatus?.(),
      });

      const now = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
      const question = { title: t('mainDialog.saveDiagnosticsTitle'), path: `qor-diagnostics-${now}.zip` };
      const path = await askWhereToSave(context, sender, question);
      if (path === undefined) return { ok: false, canceled: true };
      await saveDocument(path, bundle);

      const bytes = bundle.length;
      const input = { includeCrashDumps, dateFrom, dateTo, bytes, path: redactForDiagnostics(path) };
      auditLogger.log({
        timestamp: new Date().toISOString(),
        sessionId: 'diagnostics-export',
        type: 'diagnostics-export',
        input: JSON.stringify(input),
      });
      await auditLogger.flush();
      return { ok: true, path, bytes };
    } catch (error) {
      log.warn({ err: error }, 'diagnostics export failed');
      return { ok: false, error: 'export-failed' };
    }
  });

  handle(diagnostics.crashList, {}, async () => {
    try {
      const folder = dumpsFolder();
      const dumps = folder ? await listCrashDumps(folder) : [];
      return { ok: true, dumps: dumps.map(({ name, time, size }) => ({ name, time, size })) };
    } catch (error) {
      log.warn({ err: error }, 'crash-list failed');
      return { ok: false, error: 'crash-list-failed' };
    }
  });

  handle(logs.tail, {}, async (_sender, request: unknown) => {
    try {
      const lines = await tailLog(logsDir(), isRecord(request) ? request : {});
      const redactor = await openRedactor();
      return { ok: true, lines: lines.map((line) => redactor.line(line)) };
    } catch (error) {
      log.warn('logs tail failed: %s', errorMessageOf(error));
      return { ok: false, error: 'logs-tail-failed' };
    }
  });
}

/** One side may be given alone: the usual other one can lie on the wrong side of it. */
const parseWindow = (from: string, to: string) => (from <= to ? { from, to } : { from, to: from });
