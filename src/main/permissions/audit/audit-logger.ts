import { accessSync, constants, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { utcDayKey } from '../../../shared/day-key.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { Emitter, type Event } from '../../../shared/event.ts';
import { normalizeSubscriptionUsageTelemetry } from '../../../shared/subscription-runtimes.ts';
import { OWNER_ONLY_FOLDER } from '../../files/atomic-write.ts';
import { qorHome } from '../../home/qor-home.ts';
import {
  type PermissionAuditEntry,
  permissionAuditFileName,
  type SealStore,
  type StoredAuditRow,
} from './hmac-chain.ts';
import { type AuditKeys, PermissionAudit } from './permission-audit.ts';
import { type PlainRowLimits, PlainRows, type WriterStats } from './plain-rows.ts';
import type { AuditRestart } from './restart-day.ts';
import { rotateAuditFiles, type RotationOptions } from './rotation.ts';
import { type AuditQuery, type AuditSearchResult, type AuditStats, auditStats, searchAuditRows } from './read-rows.ts';

/** What a finished turn said and took. The summary of what was spent is made from these. */
export interface TurnAuditRecord {
  sessionId: string;
  input: string;
  output: string;
  toolCalls: unknown;
  tokenUsage?: unknown;
  usageByModel?: unknown;
  subscriptionUsage?: readonly unknown[];
  toolExposure: unknown;
  route: string;
  modelSettings?: unknown;
}

const TURN_TEXT_CHARS = 500;

export interface AuditLoggerOptions extends PlainRowLimits {
  now?: () => number;
}

// What the host writes down about itself: plain rows, which may be lost, and the decisions about permissions, which may
// not.
export class AuditLogger {
  readonly #folder: string;
  readonly #now: () => number;
  readonly #rows: PlainRows;
  readonly #permissions: PermissionAudit;
  readonly #restarts: AuditRestart[] = [];
  readonly #restarted = new Emitter<AuditRestart>();

  constructor(folder: string = join(qorHome(), 'audit'), options: AuditLoggerOptions = {}) {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
    this.#folder = folder;
    this.#now = options.now ?? Date.now;
    this.#rows = new PlainRows(options);
    this.#permissions = new PermissionAudit({
      folder,
      now: this.#now,
      onRestarted: (restart) => {
        this.#restarts.push(restart);
        this.#restarted.fire(restart);
      },
    });
  }

  currentUtcDate = (): string => utcDayKey(this.#now());
  telemetryPath = (date: string = this.currentUtcDate()): string => join(this.#folder, `${date}.jsonl`);
  permissionShadowPath = (date: string = this.currentUtcDate()): string =>
    join(this.#folder, `${date}.permission-shadow.jsonl`);
  sandboxGatePath = (date: string = this.currentUtcDate()): string => join(this.#folder, `${date}.sandbox-gate.jsonl`);
  permissionAuditPath = (date: string): string => join(this.#folder, permissionAuditFileName(date));

  log(row: object): void {
    this.#rows.write(this.telemetryPath(), row);
  }

  logTurn(turn: TurnAuditRecord): void {
    const subscriptionUsage = turn.subscriptionUsage?.flatMap(
      (usage) => normalizeSubscriptionUsageTelemetry(usage) ?? [],
    );
    this.log(
      definedFields({
        timestamp: new Date(this.#now()).toISOString(),
        sessionId: turn.sessionId,
        type: 'turn',
        input: turn.input.slice(0, TURN_TEXT_CHARS),
        output: turn.output.slice(0, TURN_TEXT_CHARS),
        toolCalls: turn.toolCalls,
        tokenUsage: turn.tokenUsage,
        usageByModel: turn.usageByModel,
        subscriptionUsage: subscriptionUsage?.length ? subscriptionUsage : undefined,
        toolExposure: turn.toolExposure,
        route: turn.route,
        modelSettings: turn.modelSettings,
      }),
    );
  }

  /** What would have been decided, or was declared and seen otherwise. Nothing rests on these rows. */
  logShadow(row: object): void {
    this.#rows.write(this.permissionShadowPath(), row);
  }

  getPermissionShadowLogFile = (): string => this.permissionShadowPath();

  isShadowChannelWritable(): boolean {
    const path = this.permissionShadowPath();
    try {
      accessSync(existsSync(path) ? path : this.#folder, constants.W_OK);
      return true;
    } catch {
      return false;
    }
  }

  logSandboxGate(fields: object): void {
    const timestamp = new Date(this.#now()).toISOString();
    this.#rows.write(this.sandboxGatePath(), { timestamp, type: 'sandbox_gate', ...fields });
  }

  getSandboxGateLogFile = (): string => this.sandboxGatePath();

  append(row: object): Promise<void> {
    return this.#rows.writeDurably(this.telemetryPath(), row);
  }

  flush(): Promise<void> {
    return this.#rows.flush();
  }

  async search(query: AuditQuery = {}): Promise<AuditSearchResult> {
    await this.flush();
    return searchAuditRows(this.#folder, query);
  }

  /** Of today and the given number of days before it. */
  async getStats(days: number): Promise<AuditStats> {
    await this.flush();
    return auditStats(this.#folder, days, this.#now());
  }

  /** Packs what is old or large, and deletes what was packed long ago. */
  async rotateAndPrune(options: RotationOptions = {}): Promise<void> {
    await this.flush();
    await rotateAuditFiles(this.#folder, this.#now(), options);
  }

  async close(): Promise<void> {
    await Promise.all([this.#rows.close(), this.#permissions.close()]);
  }

  getWriterStats(): WriterStats {
    return this.#rows.stats();
  }

  /** What was written today and does not prove itself is put aside, and the new chain says so. */
  setupPermissionAuditChain(secret: string, seals?: SealStore): Promise<void> {
    return this.#permissions.setUp(secret, seals);
  }

  /** For keys that may not be there yet: until they are, every decision is refused, and asks for them again. */
  openPermissionAuditChain(openKeys: () => Promise<AuditKeys>): Promise<void> {
    return this.#permissions.openWith(openKeys);
  }

  /** Each time that the audit of a day had to begin anew. Who listens late hears of the earlier ones too. */
  onPermissionAuditRestarted: Event<AuditRestart> = (listener) => {
    for (const restart of this.#restarts) listener(restart);
    return this.#restarted.event(listener);
  };

  preparePermissionAudit(): Promise<void> {
    return this.#permissions.prepare();
  }

  isPermissionAuditChainReady(): boolean {
    return this.#permissions.isReady;
  }

  assertPermissionAuditWritable(): void {
    this.#permissions.assertWritable();
  }

  appendPermissionAuditEntry(entry: PermissionAuditEntry): Promise<StoredAuditRow> {
    return this.#permissions.append(entry);
  }

  getPermissionAuditLogFile = (): string => this.#permissions.path;
  getPermissionAuditSecret = (): string | null => this.#permissions.keys?.secret ?? null;
  getPermissionAuditSealStore = (): SealStore | null => this.#permissions.keys?.seals ?? null;
  getAuditDir = (): string => this.#folder;
}
