/*
 * Queues install and uninstall events of plugins and posts them in batches through EventBatches.
 * Consent and address are asked for anew at each track and each flush by consentedEndpoint, and
 * its answer steers both: a string sends, undefined keeps events waiting, null turns new ones away
 * and empties the queue at the next flush. The device identifier is read or created with the first
 * accepted event, so a client that accepts none leaves no file.
 */
import type { TelemetrySettings } from '../../shared/settings/telemetry.ts';
import type { HostFetch } from '../composition/host-services.ts';
import { createLogger } from '../logging/logger.ts';
import { readOrCreateDeviceUuid } from './device-uuid.ts';
import { EventBatches } from './event-batches.ts';

const log = createLogger('plugin-telemetry');

/**
 * Bounds the memory while the address is unknown: with 500 events waiting, the next one pushes out
 * the oldest.
 */
const QUEUE_CAP = 500;

export interface PluginTelemetryEvent {
  v: 1;
  name: 'plugin_install' | 'plugin_uninstall';
  slug: string;
  version: string;
  t: number;
  device_uuid: string;
  errorClass?: string;
}

export interface PluginTelemetryNeeds {
  settings: () => Readonly<TelemetrySettings>;
  /** `null`: there is none. Nothing: it is not known yet. */
  endpoint: () => string | null | undefined;
  deviceUuidPath: string;
  fetchImpl: HostFetch;
  flushIntervalMs?: number;
}

// Which plugins come and go, for those who make them.
export class PluginTelemetryClient {
  readonly #needs: PluginTelemetryNeeds;
  readonly #events: EventBatches<PluginTelemetryEvent>;
  #deviceUuid: string | undefined;

  constructor(needs: PluginTelemetryNeeds) {
    this.#needs = needs;
    this.#events = new EventBatches({
      log,
      fetchImpl: needs.fetchImpl,
      intervalMs: needs.flushIntervalMs ?? 60_000,
      cap: QUEUE_CAP,
      destination: () => this.consentedEndpoint(),
    });
  }

  get queueLength(): number {
    return this.#events.length;
  }

  /**
   * False while the address is unknown, although track still queues events then.
   */
  isActive(): boolean {
    return Boolean(this.consentedEndpoint());
  }

  /**
   * A missing consent gives null and not undefined, because only null empties the queue. An empty
   * address becomes null as well; left as it is, EventBatches would keep the events waiting for
   * it.
   */
  consentedEndpoint(): string | null | undefined {
    const { telemetryPromptAnswered, enabled } = this.#needs.settings();
    const endpoint = enabled && telemetryPromptAnswered ? this.#needs.endpoint() : null;
    return endpoint === '' ? null : endpoint;
  }

  track(name: PluginTelemetryEvent['name'], given: { slug: string; version: string; errorClass?: string }): void {
    // Undefined passes, so that events from before the address is known are kept for a later
    // flush.
    if (this.consentedEndpoint() === null) return;
    this.#events.add({
      v: 1,
      name,
      slug: sanitize(given.slug),
      version: sanitize(given.version),
      t: Date.now(),
      device_uuid: (this.#deviceUuid ??= readOrCreateDeviceUuid(this.#needs.deviceUuidPath)),
      ...(given.errorClass !== undefined && { errorClass: sanitize(given.errorClass) }),
    });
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
}

/** Names, versions and codes pass; a sentence or a path does not. */
const sanitize = (text: string): string => text.slice(0, 128).replace(/[^\w.@+-]/g, '_');
