/*
 * Keeps the latest refused calls in a JSON file and in memory, and runs one again on request.
 * Appends go through a promise chain, and `list` and `rerun` wait for that chain before they read,
 * so they see what was appended earlier. The file is read on first need and the memory copy serves
 * from then on. A rerun uses the function given with the call while this process lives, and
 * otherwise the replay resolver with the stored reference. Listeners get the new total after an
 * append and at the start and end of a rerun.
 */
import { randomUUID } from 'node:crypto';
import type { ToolCategory, ToolSource } from '../../shared/approval.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import type { RiskVerdict } from '../../shared/risk-verdict.ts';
import { homeNamespace, type HomeNamespace } from '../home/home-namespace.ts';
import { createLogger } from '../logging/logger.ts';
import { isSafeSessionId } from '../sessions/session-folders.ts';

// What was refused lately, for the user to look through. A refused call can be run again, and is then always asked.
const log = createLogger('recently-denied');

const FILE = 'recently-denied.json';
const MAX_ENTRIES = 50;
const MAX_NAME = 128;
const MAX_SUMMARY = 2000;
const MAX_REASON = 500;

export interface RecentlyDeniedEntry {
  readonly id: string;
  readonly ts: string;
  readonly toolName: string;
  readonly source: ToolSource;
  readonly category: ToolCategory;
  readonly inputSummary: string;
  readonly reason: string;
  readonly sessionId?: string;
  /** Finds the call again in its stored conversation. */
  readonly invocationRef?: Readonly<Record<string, unknown>>;
}

export interface DeniedCall extends Omit<RecentlyDeniedEntry, 'id' | 'ts' | 'reason' | 'invocationRef'> {
  readonly reason?: string;
  readonly verdict?: RiskVerdict;
  readonly invocationRef?: unknown;
  /** As long as this run lasts. */
  readonly rerun?: () => Promise<unknown>;
}

export type RerunAnswer =
  | { readonly ok: true }
  | { readonly ok: false; readonly error: 'rerun-in-progress' | 'rerun-unavailable' | 'rerun-failed' };

export type ReplayResolver = (
  call: Required<Pick<RecentlyDeniedEntry, 'invocationRef' | 'sessionId' | 'toolName' | 'source'>>,
) => Promise<RerunAnswer>;

export class RecentlyDeniedStore {
  readonly #home: HomeNamespace;
  readonly #onChanged: ((summary: { total: number }) => void) | undefined;
  /**
   * Functions can't be stored in the file, so these are gone after a restart.
   */
  readonly #reruns = new Map<string, () => Promise<unknown>>();
  /**
   * Ids the resolver answered with 'rerun-unavailable'; they are not offered to it again in this
   * process.
   */
  readonly #unavailable = new Set<string>();
  readonly #running = new Set<string>();
  /**
   * Oldest first; undefined until the first load.
   */
  #entries: readonly RecentlyDeniedEntry[] | undefined;
  #appends: Promise<unknown> = Promise.resolve();
  #resolveReplay: ReplayResolver | undefined;

  constructor(home: HomeNamespace = homeNamespace('permissions'), onChanged?: (summary: { total: number }) => void) {
    this.#home = home;
    this.#onChanged = onChanged;
  }

  setReplayResolver(resolver: ReplayResolver | undefined): void {
    this.#resolveReplay = resolver;
  }

  /**
   * Appends run one after another. Two at once would both start from the same list, and the later
   * write would drop the other's entry.
   */
  append(call: DeniedCall): Promise<string> {
    const appended = this.#appends.then(() => this.#add(call));
    // The chain goes on after a failed append, while the caller still gets the rejection through
    // `appended`.
    this.#appends = appended.catch(() => undefined); // a failure belongs to its caller
    return appended;
  }

  async list(): Promise<(RecentlyDeniedEntry & { rerunAvailable: boolean })[]> {
    await this.#appends;
    const entries = await this.#load();
    // Stored oldest first, shown newest first.
    return entries.toReversed().map((entry) => ({ ...entry, rerunAvailable: this.#rerunOf(entry) !== undefined }));
  }

  /**
   * Checks for a running call twice, because two requests for one id can both pass the first check
   * and then wait. Between the second check and the mark there is no await, so just one of them
   * goes on.
   */
  async rerun(id: string): Promise<RerunAnswer> {
    if (this.#running.has(id)) return { ok: false, error: 'rerun-in-progress' };
    await this.#appends;
    const entry = (await this.#load()).find((candidate) => candidate.id === id);
    if (this.#running.has(id)) return { ok: false, error: 'rerun-in-progress' }; // begun during the wait
    const run = entry && this.#rerunOf(entry);
    if (!run) return { ok: false, error: 'rerun-unavailable' };
    this.#running.add(id);
    // Used up before it runs, so a failed attempt can't call it again; a later request has to go
    // through the resolver.
    this.#reruns.delete(id);
    this.#announce();
    try {
      return await run();
    } catch (error) {
      log.warn('a refused call was not run again: %s', errorMessageOf(error));
      return { ok: false, error: 'rerun-failed' };
    } finally {
      this.#running.delete(id);
      this.#announce();
    }
  }

  /**
   * Answers whether a call can run again and how, without starting it; `list` uses the first part
   * and `rerun` both. A running call counts as not available. The function from this process comes
   * before the resolver, which needs both a session id and a reference.
   */
  #rerunOf(entry: RecentlyDeniedEntry): (() => Promise<RerunAnswer>) | undefined {
    const { id, sessionId, invocationRef, toolName, source } = entry;
    const own = this.#reruns.get(id);
    if (this.#running.has(id)) return undefined;
    // The call's own result is dropped; a rejection passes through to `rerun`, which reports
    // 'rerun-failed'.
    if (own) return () => own().then(() => ({ ok: true }));
    const resolve = this.#resolveReplay;
    if (!resolve || !sessionId || !invocationRef || this.#unavailable.has(id)) return undefined;
    return async () => {
      const answer = await resolve({ invocationRef, sessionId, toolName, source });
      // Other failures are not remembered, so those calls may be tried again.
      if (!answer.ok && answer.error === 'rerun-unavailable') this.#unavailable.add(id);
      return answer;
    };
  }

  async #add(call: DeniedCall): Promise<string> {
    const entries = await this.#load();
    const { reason, verdict, invocationRef, rerun, toolName, source, category, inputSummary, sessionId } = call;
    // An empty reason counts as none: the verdict's comes next, then 'Denied'. A session id or
    // reference that fails its check is left out; the entry is still listed, but the resolver
    // can't be used for it.
    const entry: RecentlyDeniedEntry = clipped({
      id: randomUUID(),
      ts: new Date().toISOString(),
      toolName,
      source,
      category,
      inputSummary,
      reason: reason || verdict?.reason || 'Denied',
      ...(isSafeSessionId(sessionId) && { sessionId }),
      ...(isRecord(invocationRef) && { invocationRef }),
    });
    const kept = [...entries, entry].slice(-MAX_ENTRIES);
    // Written before memory changes: if the write fails, the list stays as it was and nobody is
    // notified.
    await this.#home.writeJson(FILE, kept);
    this.#entries = kept;
    if (rerun) this.#reruns.set(entry.id, rerun);
    // Entries that fell off the end take their function and their mark with them, or both
    // collections would grow with each refusal.
    const listed = new Set(kept.map(({ id }) => id));
    for (const id of this.#reruns.keys()) if (!listed.has(id)) this.#reruns.delete(id);
    for (const id of this.#unavailable) if (!listed.has(id)) this.#unavailable.delete(id);
    this.#announce();
    return entry.id;
  }

  async #load(): Promise<readonly RecentlyDeniedEntry[]> {
    if (!this.#entries) {
      // An unreadable file counts as an empty list, so refusals can still be recorded.
      const stored = await this.#home.readJson<unknown>(FILE, []).catch((error: unknown) => {
        log.warn('the list of refused calls could not be read: %s', errorMessageOf(error));
        return [];
      });
      // Another load or an append may have filled the list during the read; `??=` keeps that one
      // instead of putting older file content over it. Filtering comes before the cut, so
      // malformed entries take no places.
      this.#entries ??= (Array.isArray(stored) ? stored : []).filter(isEntry).slice(-MAX_ENTRIES).map(clipped);
    }
    return this.#entries;
  }

  #announce(): void {
    this.#onChanged?.({ total: this.#entries?.length ?? 0 });
  }
}

/**
 * Applied on writing as well as on loading. `isEntry` rejects names over 128 characters, so a
 * longer one stored uncut would vanish at the next start.
 */
const clipped = (entry: RecentlyDeniedEntry): RecentlyDeniedEntry => ({
  ...entry,
  toolName: entry.toolName.slice(0, MAX_NAME),
  inputSummary: entry.inputSummary.slice(0, MAX_SUMMARY),
  reason: entry.reason.slice(0, MAX_REASON),
});

/**
 * Checks an entry from the file field by field. One bad field drops that entry and leaves the
 * others.
 */
const isEntry = (value: unknown): value is RecentlyDeniedEntry =>
  isRecord(value) &&
  typeof value.id === 'string' &&
  /^[0-9a-f-]{36}$/.test(value.id) &&
  isIsoTime(value.ts) &&
  typeof value.toolName === 'string' &&
  value.toolName.length <= MAX_NAME &&
  ['builtin', 'plugin', 'mcp'].includes(value.source as string) &&
  ['read', 'write', 'shell', 'network', 'meta'].includes(value.category as string) &&
  typeof value.inputSummary === 'string' &&
  typeof value.reason === 'string' &&
  (value.sessionId === undefined || isSafeSessionId(value.sessionId)) &&
  (value.invocationRef === undefined || isRecord(value.invocationRef));

/**
 * The pattern fixes the form and the parse checks the values: 2024-13-01T00:00:00.000Z has the
 * right form, but month 13 gives NaN.
 */
const isIsoTime = (value: unknown): boolean =>
  typeof value === 'string' &&
  /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value) &&
  !Number.isNaN(Date.parse(value));
