import { randomUUID } from 'node:crypto';
import type { TelemetrySettings } from '../../shared/settings/telemetry.ts';
import type { HostFetch } from '../composition/host-services.ts';
import { sha256Hex } from '../files/digest.ts';
import { createLogger } from '../logging/logger.ts';
import { EventBatches } from './event-batches.ts';
import { validateTelemetryEndpoint } from './telemetry-endpoint.ts';

const log = createLogger('telemetry');

export interface TelemetryNeeds {
  settings: () => Readonly<TelemetrySettings>;
  appVersion: string;
  isPackaged?: boolean;
  auditLogger?: { log(row: object): void };
  fetchImpl: HostFetch;
  flushIntervalMs?: number;
  allowlistEnv?: string;
}

export interface TelemetryEvent {
  v: 1;
  name: string;
  /** The same for all events of one run, and for no other. */
  sid: string;
  t: number;
  appVersion: string;
  [property: string]: unknown;
}

// What users do with the application, told to the one address that they agreed to.
export class TelemetryService {
  readonly #needs: TelemetryNeeds;
  readonly #sid = sha256Hex(randomUUID()).slice(0, 16);
  readonly #events: EventBatches<TelemetryEvent>;
  #sessionDisabled = false;

  constructor(needs: TelemetryNeeds) {
    this.#needs = needs;
    this.#events = new EventBatches({
      log,
      fetchImpl: needs.fetchImpl,
      intervalMs: needs.flushIntervalMs ?? 60_000,
      destination: () => (this.isActive() ? needs.settings().endpoint : undefined),
    });
  }

  track(name: string, properties: Record<string, unknown> = {}): void {
    if (!this.isActive()) return;
    const { appVersion } = this.#needs;
    this.#events.add({ v: 1, name, sid: this.#sid, t: Date.now(), appVersion, ...properties });
  }

  start(): void {
    this.#events.start();
  }

  stop(): void {
    this.#events.stop();
  }

  flush(): Promise<void> {
    return this.#events.flush();
  }

  isActive(): boolean {
    const { enabled, telemetryPromptAnswered, endpoint } = this.#needs.settings();
    return enabled && telemetryPromptAnswered === true && this.endpointAllowed(endpoint);
  }

  /** One refusal ends it for this run: an address that was changed to a forbidden one is no accident to retry. */
  endpointAllowed(endpoint: string | undefined): boolean {
    if (this.#sessionDisabled) return false;
    const { isPackaged = false, allowlistEnv = process.env.QOR_TELEMETRY_ALLOWLIST, auditLogger } = this.#needs;
    const check = validateTelemetryEndpoint(endpoint, { isPackaged, allowlistEnv });
    if (check.valid) return true;
    this.#sessionDisabled = true;
    try {
      auditLogger?.log({
        timestamp: new Date().toISOString(),
        sessionId: 'telemetry',
        type: 'warn',
        input: `[telemetry] endpoint rejected: ${check.reason}`,
        output: URL.parse(endpoint ?? '')?.host ?? '', // the rest of the address may hold a key
      });
    } catch {
      // the log says it too
    }
    log.warn(`endpoint rejected (${check.reason}) — disabling for session`);
    return false;
  }
}
