/*
 * Reads the stored telemetry and diagnostics sections, replacing each invalid member by its
 * default. Both kinds of reporting are off unless a valid stored flag turns them on. Telemetry
 * addresses get a second pass after keepValid, because its checks can accept or refuse a text but
 * not trim it.
 */
import { isPositiveSafeInteger } from '../safe-integer.ts';
import { isFlag, keepValid } from './keep-valid.ts';

export interface TelemetrySettings {
  enabled: boolean;
  crashReportingEnabled: boolean;
  telemetryPromptAnswered?: boolean;
  endpoint?: string;
  crashReportEndpoint?: string;
  sentryDsn?: string;
}

export const TELEMETRY_TEXT_KEYS = ['endpoint', 'crashReportEndpoint', 'sentryDsn'] as const;

export const DEFAULT_TELEMETRY: Readonly<TelemetrySettings> = Object.freeze({
  enabled: false,
  crashReportingEnabled: false,
});

/** An empty text clears the member. Whether an address may be used is decided when something is sent there. */
export const acceptTelemetryText = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= 2048 && !/\s/.test(value.trim());

export function normalizeTelemetry(stored: unknown): TelemetrySettings {
  const telemetry = keepValid<TelemetrySettings>(DEFAULT_TELEMETRY, stored, {
    enabled: isFlag,
    crashReportingEnabled: isFlag,
    telemetryPromptAnswered: isFlag,
    endpoint: acceptTelemetryText,
    crashReportEndpoint: acceptTelemetryText,
    sentryDsn: acceptTelemetryText,
  });
  // Text of spaces alone passes acceptTelemetryText, trims to nothing and is deleted here, so an
  // address that remains is trimmed and not empty.
  for (const key of TELEMETRY_TEXT_KEYS) {
    const text = telemetry[key]?.trim();
    if (text) telemetry[key] = text;
    else delete telemetry[key];
  }
  return telemetry;
}

export interface DiagnosticsSettings {
  includeCrashDumps: boolean;
  logRetentionDays: number;
}

export const DEFAULT_DIAGNOSTICS: Readonly<DiagnosticsSettings> = Object.freeze({
  includeCrashDumps: false,
  logRetentionDays: 7,
});

/**
 * A retention of 0 or 1.5 days is no positive integer and becomes 7.
 */
export const normalizeDiagnostics = (stored: unknown) =>
  keepValid<DiagnosticsSettings>(DEFAULT_DIAGNOSTICS, stored, {
    includeCrashDumps: isFlag,
    logRetentionDays: isPositiveSafeInteger,
  });
