import { mkdirSync } from 'node:fs';
import { envForcedStringForSettingsPath } from '../../shared/env-backed-settings.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import type { TelemetrySettings } from '../../shared/settings/telemetry.ts';
import { crashDumpsDir } from '../ipc/diagnostics/crash-dumps.ts';
import { createLogger } from '../logging/logger.ts';

// A process that dies leaves a dump on this machine. It holds whatever was in memory, so it goes nowhere unless the user
// has said so and said where.
const log = createLogger('crash-reporting');

export interface CrashReporterOptions {
  productName: string;
  submitURL?: string;
  uploadToServer: boolean;
  ignoreSystemCrashHandler: boolean;
}

export interface CrashReportingOptions {
  userDataPath: string;
  telemetry: Readonly<TelemetrySettings>;
  /** Whether this run may send anything. */
  remoteReporting: boolean;
  setDumpFolder?: (folder: string) => void;
  /** Sends dumps. Absent: they stay here. */
  crashReporter?: { start(options: CrashReporterOptions): void };
  /** For errors that nobody caught. Absent, or answering nothing: they are in the log alone. */
  loadErrorReporting?: () => Promise<{ init(options: { dsn: string }): void } | undefined>;
}

export interface CrashReporting {
  dumpDir: string;
  started: boolean;
  sentryActive: boolean;
}

export async function startCrashReporting(options: CrashReportingOptions): Promise<CrashReporting> {
  const { telemetry, remoteReporting, setDumpFolder = dumpInto, crashReporter, loadErrorReporting } = options;
  const dumpDir = crashDumpsDir(options.userDataPath);
  const attempt = async (message: string, step: () => unknown) => {
    try {
      return (await step()) !== false;
    } catch (error) {
      log.warn(message, errorMessageOf(error));
      return false;
    }
  };
  await attempt('mkdir dumpDir failed: %s', () => mkdirSync(dumpDir, { recursive: true }));
  await attempt('setPath(crashDumps) failed: %s', () => setDumpFolder(dumpDir));

  const address = telemetry.crashReportEndpoint;
  const submitURL = remoteReporting && telemetry.crashReportingEnabled && isHttps(address) ? address : undefined;
  const started =
    crashReporter !== undefined &&
    (await attempt('start failed: %s', () =>
      crashReporter.start({
        productName: 'Qor',
        ...(submitURL && { submitURL }),
        uploadToServer: submitURL !== undefined,
        ignoreSystemCrashHandler: false,
      }),
    ));
  if (submitURL && !crashReporter)
    log.warn('crash dumps are kept, but not sent: this host has nothing to send them with');

  const dsn = envForcedStringForSettingsPath('telemetry.sentryDsn') ?? telemetry.sentryDsn;
  const sentryActive =
    remoteReporting &&
    Boolean(dsn) &&
    (await attempt('sentry init failed: %s', async () => {
      const client = await loadErrorReporting?.();
      if (!client) log.warn('errors are not reported: no client for it is part of this build');
      client?.init({ dsn: dsn! });
      return client !== undefined;
    }));
  return { dumpDir, started, sentryActive };
}

/** Node writes down how it died. The environment of the process may hold keys, and stays out. */
function dumpInto(folder: string): void {
  const { report } = process;
  report.directory = folder;
  report.filename = `host-${new Date().toISOString().replaceAll(':', '-')}-${process.pid}.dmp`;
  report.reportOnFatalError = true;
  report.excludeEnv = true;
}

const isHttps = (address: string | undefined): boolean => URL.parse(address ?? '')?.protocol === 'https:';
