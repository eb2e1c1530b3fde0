import { readFile, stat } from 'node:fs/promises';
import { arch, platform, release } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { AppSettings } from '../../../shared/app-settings.ts';
import { dayKeyRange, utcDayKey } from '../../../shared/day-key.ts';
import { type ZipEntry, zipArchive } from '../../files/zip-archive.ts';
import type { AuditLogger } from '../../permissions/audit/audit-logger.ts';
import type { DiagnosticsRedactor } from '../../permissions/dlp/redact-for-diagnostics.ts';
import { APP_VERSION } from '../../release/app-version.ts';
import { listCrashDumps } from './crash-dumps.ts';
import { logFilesOf } from './log-tail.ts';
import { redactedSettings } from './redacted-settings.ts';

// Everything that helps to understand a fault, in one archive that the user can look through and send.

const SCHEMA_VERSION = 1;
const MAX_ENTRY_BYTES = 100 * 1024 * 1024;
const MAX_AUDIT_ROWS = 100_000;

export interface BundleRequest {
  readonly settings: AppSettings;
  readonly auditLogger: Pick<AuditLogger, 'search' | 'flush'>;
  readonly redactor: DiagnosticsRedactor;
  readonly logsFolder: string;
  readonly crashDumpsFolder: string | undefined;
  readonly includeCrashDumps: boolean;
  /** Day keys, both part of it. */
  readonly window: { readonly from: string; readonly to: string };
  /** Versions of the desktop shell, of its script runtime and of its web engine. */
  readonly runtime: { readonly shell: string; readonly script: string; readonly engine: string };
  readonly sandboxStatus?: object | null;
  readonly maxBytes?: number;
}

const json = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`;

export async function buildDiagnosticsBundle(request: BundleRequest): Promise<Buffer> {
  const { redactor, window, sandboxStatus, includeCrashDumps, maxBytes = MAX_ENTRY_BYTES } = request;
  const entries: ZipEntry[] = [];
  const contents = new Set<string>();
  let left = maxBytes;
  let truncated = false;

  /** What does not fit is left out; smaller things after it may still come in. */
  const fits = (bytes: number): boolean => {
    if (bytes <= left) return true;
    truncated = true;
    return false;
  };
  const add = (kind: string, name: string, content: string | Uint8Array) => {
    const data = typeof content === 'string' ? Buffer.from(content) : content;
    if (!fits(data.length)) return;
    left -= data.length;
    entries.push({ name, data });
    contents.add(kind);
  };

  add('settings-redacted.json', 'settings-redacted.json', json(redactor.value(redactedSettings(request.settings))));
  if (sandboxStatus) add('sandbox-status.json', 'sandbox-status.json', json(redactor.value(sandboxStatus)));

  const rows = await auditRowsOf(request);
  if (rows.length > 0) {
    const lines = await mapInTurns(rows, (row) => `${JSON.stringify(redactor.value(row))}\n`);
    add('audit', `audit/${window.from}_${window.to}.jsonl`, lines.join(''));
  }

  for (const name of logsWithin(request)) {
    const path = join(request.logsFolder, name);
    const size = await stat(path).then(
      (status) => status.size,
      () => undefined,
    );
    if (size === undefined || !fits(size)) continue;
    const text = await readFile(path, 'utf8').catch(() => undefined);
    if (text === undefined) continue;
    const lines = await mapInTurns(text.split('\n'), (line) => (line === '' ? line : redactor.line(line)));
    add('logs', `logs/${name}`, lines.join('\n'));
  }

  const dumps = request.crashDumpsFolder ? await listCrashDumps(request.crashDumpsFolder).catch(() => []) : [];
  if (dumps.length > 0) {
    const index = dumps.map(({ name, time, size }) => ({ name, time, size }));
    add('crash-dumps', 'crash-dumps/index.json', json(index));
  }
  for (const { name, path, size } of includeCrashDumps ? dumps : []) {
    const data = fits(size) ? await readFile(path).catch(() => undefined) : undefined;
    if (data) add('crash-dumps', `crash-dumps/${name}`, data);
  }

  const manifest = {
    schemaVersion: SCHEMA_VERSION,
    appVersion: APP_VERSION,
    createdAt: new Date().toISOString(),
    os: { platform: platform(), arch: arch(), release: release() },
    runtime: request.runtime,
    contents: [...contents],
    window,
    includeCrashDumps,
    truncated,
  };
  return zipArchive([...entries, { name: 'manifest.json', data: Buffer.from(json(manifest)) }]);
}

/** A week of lines takes seconds, in which the windows must not stand still. */
async function mapInTurns<T>(items: readonly T[], map: (item: T) => string): Promise<string[]> {
  const mapped: string[] = [];
  for (let start = 0; start < items.length; start += 500) {
    for (const item of items.slice(start, start + 500)) mapped.push(map(item));
    await nextTurn();
  }
  return mapped;
}

/** Oldest first. A log that cannot be read must not cost the user the rest of the report. */
async function auditRowsOf({ auditLogger, window }: BundleRequest): Promise<object[]> {
  try {
    await auditLogger.flush();
    const query = { dateFrom: window.from, dateTo: window.to, limit: MAX_AUDIT_ROWS };
    return (await auditLogger.search(query)).entries.toReversed();
  } catch {
    return [];
  }
}

/** Log files are dated by the UTC day, the window by the user's. */
function logsWithin({ logsFolder, window }: BundleRequest): string[] {
  const { start = 0, end = 0 } = dayKeyRange(window.from, window.to) ?? {};
  const [first, last] = [utcDayKey(start), utcDayKey(end - 1)];
  return logFilesOf(logsFolder).flatMap(({ name, day }) => (day >= first && day <= last ? name : []));
}
