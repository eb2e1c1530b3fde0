/*
 * Works out which origin to talk to and reads JSON from it over a capped, timed fetch. Callers
 * share one running resolution, and its outcome is kept in private fields together with the time
 * it succeeded or failed. A policy base is tried first, then a remembered move, then the built-in
 * base, whose document may point to a new origin. Reading announcements resolves again first,
 * while the telemetry getter only looks at what is already held and never waits.
 */
import type { Announcement } from '../../shared/announcement.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { TOOL_TIMEOUT_POLICY } from '../../shared/tool-timeout-policy.ts';
import type { HostFetch } from '../composition/host-services.ts';
import { createLogger } from '../logging/logger.ts';
import { parseAnnouncements } from './announcements.ts';
import { readMoveRecord, removeMoveRecord, writeMoveRecord } from './move-record.ts';
import {
  parseServiceDocument,
  readCappedJson,
  SERVICE_DOCUMENT_PATH,
  type ServiceDocument,
} from './service-document.ts';
import { type OriginRules, ServiceClientError, validateServiceOrigin } from './service-origin.ts';

const log = createLogger('service-client');

const DOCUMENT_CAP = 64 * 1024;
const ANNOUNCEMENTS_CAP = 512 * 1024;
/**
 * Six hours for a good answer and ten minutes after a failure. Both limits bind `ensureResolved`
 * alone; `refresh` and `announcements` ask regardless.
 */
const RESOLVE_AGAIN_MS = 6 * 60 * 60 * 1000;
const BACK_OFF_MS = 10 * 60 * 1000;

export interface ServiceClientOptions {
  /**
   * Undefined means that no policy names a base. A rejection fails the whole resolution and does
   * not fall through to `buildBase`.
   */
  policyBase: () => Promise<string | undefined>;
  /** The base that the application was built with. */
  buildBase: string;
  /** Where a move of the service is remembered. */
  statePath: string;
  fetchImpl: HostFetch;
  appVersion: string;
  allowLoopbackHttp?: boolean;
  timeoutMs?: number;
  now?: () => number;
}

export interface ResolvedService {
  base: string;
  source: 'policy' | 'moved' | 'build';
  document: ServiceDocument;
}

// Finds where the service of Qor's makers is today, and asks it. Nothing is fetched before somebody needs it.
export class ServiceClient {
  readonly #options: ServiceClientOptions;
  readonly #rules: OriginRules;
  readonly #now: () => number;
  #resolved: ResolvedService | undefined;
  /**
   * Minus infinity makes the elapsed time infinite, so before the first attempt nothing counts as
   * fresh or as just failed.
   */
  #resolvedAt = -Infinity;
  #lastFailureAt = -Infinity;
  /**
   * The base of the latest attempt, noted before the request goes out, so that it is known even
   * when the request fails.
   */
  #attemptBase: string | undefined;
  #lastAnnouncements: { base: string; list: Announcement[] } | undefined;
  #inFlight: Promise<ResolvedService> | undefined;

  constructor(options: ServiceClientOptions) {
    this.#options = options;
    this.#rules = { allowLoopbackHttp: options.allowLoopbackHttp === true };
    this.#now = options.now ?? Date.now;
  }

  /** `null`: the service wants none. Nothing: it has not been reached yet. */
  telemetryEndpoint(): string | null | undefined {
    // A failed refresh clears `#resolved`, so the answer can go back from a URL or `null` to
    // undefined.
    return this.#resolved && (this.#resolved.document.telemetry ?? null);
  }

  /** In the background, and only when it is due. */
  ensureResolved(): void {
    const now = this.#now();
    const isFresh = this.#resolved && now - this.#resolvedAt < RESOLVE_AGAIN_MS;
    // A failure at minute 0 silences calls until minute 10. This also holds when an older success
    // had merely grown stale, because the failure removed it.
    const hasJustFailed = !this.#resolved && now - this.#lastFailureAt < BACK_OFF_MS;
    if (this.#inFlight || isFresh || hasJustFailed) return;
    this.refresh().catch((error: unknown) => log.warn('service document unavailable: %s', errorMessageOf(error)));
  }

  refresh(): Promise<ResolvedService> {
    // Callers that arrive during a resolution get the same promise. It is forgotten on success and
    // on failure alike, so a rejection is not handed to later callers.
    return (this.#inFlight ??= this.#refresh().finally(() => (this.#inFlight = undefined)));
  }

  async announcements(): Promise<Announcement[]> {
    try {
      const { base, document } = await this.refresh();
      // A document without an announcements path gives an empty list, and that list replaces the
      // remembered one too.
      const list = document.announcements
        ? parseAnnouncements(await this.#fetchJson(document.announcements, ANNOUNCEMENTS_CAP), this.#options.appVersion)
        : [];
      this.#lastAnnouncements = { base, list };
      return list;
    } catch (error) {
      const last = this.#lastAnnouncements;
      // The old list survives only a failure of the base it came from. If it was read from A and a
      // policy now names B, which is down, the attempt base is B: the list is dropped and the
      // error goes to the caller.
      if (last && last.base === this.#attemptBase) {
        log.warn('announcements unavailable; keeping the last list read from this base: %s', errorMessageOf(error));
        return last.list;
      }
      this.#lastAnnouncements = undefined;
      throw error;
    }
  }

  async #refresh(): Promise<ResolvedService> {
    try {
      this.#resolved = await this.#resolve();
      this.#resolvedAt = this.#now();
      this.#lastFailureAt = -Infinity;
      return this.#resolved;
    } catch (error) {
      this.#resolved = undefined;
      this.#lastFailureAt = this.#now();
      throw error;
    }
  }

  async #resolve(): Promise<ResolvedService> {
    const { policyBase, buildBase, statePath } = this.#options;
    // Cleared first, so that when the policy cannot be read no remembered list matches the
    // attempt.
    this.#attemptBase = undefined;
    const ordered = await policyBase();
    // A base set by policy is final: no move record is consulted, and a `movedTo` in its document
    // is not followed.
    if (ordered !== undefined) return this.#ask(ordered, 'policy');

    const built = validateServiceOrigin(buildBase, this.#rules);
    const record = await readMoveRecord(statePath, this.#rules);
    // A record counts only for the build base it was written for. While it counts, an unreachable
    // new place is an error; the built-in base is not tried instead.
    if (record && record !== 'invalid' && record.buildBase === built) return this.#ask(record.movedTo, 'moved');
    // What remains is unreadable or belongs to another build base, and would otherwise be read
    // again at each resolution.
    if (record) await removeMoveRecord(statePath);

    const found = await this.#ask(built, 'build');
    const { movedTo } = found.document;
    // Only one step is followed, since a `movedTo` in the new place's own document is not looked
    // at here. When the move is not accepted, the document already fetched from the old base is
    // used.
    return movedTo && movedTo !== built ? ((await this.#follow(built, movedTo)) ?? found) : found;
  }

  async #ask(base: string, source: ResolvedService['source']): Promise<ResolvedService> {
    this.#attemptBase = base;
    return { base, source, document: await this.#fetchDocument(base) };
  }

  /** Whoever took over the old place could send everybody anywhere: the new one must know of the move. */
  async #follow(built: string, movedTo: string): Promise<ResolvedService | undefined> {
    const move = { from: built, to: movedTo };
    try {
      const document = await this.#fetchDocument(movedTo);
      // Both sides come from `validateServiceOrigin`, so a trailing slash in the document cannot
      // make equal origins differ.
      if (document.movedFrom !== built) {
        log.warn(move, 'service move not confirmed by movedFrom; staying');
        return undefined;
      }
      const acceptedAt = new Date(this.#now()).toISOString();
      // The record is written before the attempt base changes. If writing fails, the catch below
      // keeps the old base for this time and the move is tried again at the next resolution.
      await writeMoveRecord(this.#options.statePath, { version: 1, buildBase: built, movedTo, acceptedAt });
      this.#attemptBase = movedTo;
      log.info(move, 'service base moved');
      return { base: movedTo, source: 'moved', document };
    } catch (error) {
      log.warn({ ...move, err: error }, 'service move target unavailable; staying');
      return undefined;
    }
  }

  async #fetchDocument(base: string): Promise<ServiceDocument> {
    return parseServiceDocument(await this.#fetchJson(base + SERVICE_DOCUMENT_PATH, DOCUMENT_CAP), base, this.#rules);
  }

  async #fetchJson(url: string, cap: number): Promise<unknown> {
    const { fetchImpl, timeoutMs = TOOL_TIMEOUT_POLICY.networkFetchDefaultMs } = this.#options;
    const response = await fetchImpl(url, {
      headers: { accept: 'application/json' },
      redirect: 'manual', // it would lead away from the origin that was checked
      signal: AbortSignal.timeout(timeoutMs),
    });
    // A redirect also ends here as an error, because it is not followed and its status is not 200.
    // The unread body is cancelled so that it does not hold the connection.
    if (response.status !== 200) {
      await response.body?.cancel();
      throw new ServiceClientError(`${url}: HTTP ${response.status}`);
    }
    return readCappedJson(response, url, cap);
  }
}
