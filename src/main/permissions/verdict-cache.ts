/*
 * Remembers the risk verdicts of a reviewer for 24 hours, in memory and in a file with one JSON
 * entry per line. A call is hashed into key and the reviewer's settings into invalidationKey;
 * lookup needs both to match. The entries are loaded at first use, and from then on the list in
 * memory leads: lookup, store and invalidateMismatching replace it and then have #rewrite write it
 * out whole. Writes are queued one behind the other, and a failed write is logged without costing
 * the verdict in memory.
 */
import { join } from 'node:path';
import { canonicalStringify } from '../../shared/canonical-json.ts';
import { errorMessageOf } from '../../shared/error-message.ts';
import { isRecord } from '../../shared/is-record.ts';
import { isRiskLevel, type RiskVerdict } from '../../shared/risk-verdict.ts';
import { sha256Hex } from '../files/digest.ts';
import { withFileLock } from '../files/file-lock.ts';
import { parseJsonlLines } from '../files/jsonl.ts';
import { readTrustedConfigFile } from '../home/trust/config-trust.ts';
import { CONFIG_TRUST_FILES } from '../home/trust/config-trust-items.ts';
import { assertConfigWriteTrusted, writeTrustedConfigFile } from '../home/trust/config-trust-write.ts';
import { qorHome } from '../home/qor-home.ts';
import { createLogger } from '../logging/logger.ts';
import type { VerdictCacheReason } from './contracts.ts';

// The same call, reviewed in the same way, needs no second question to a model for a while. A verdict lets calls run, so
// the file counts only when this application wrote it.
const log = createLogger('verdict-cache');

const LIFETIME_MS = 24 * 60 * 60 * 1000;
/**
 * The 501st living entry pushes out the oldest.
 */
const MAX_ENTRIES = 500;

export interface ReviewedCall {
  readonly toolName: string;
  readonly source: string;
  readonly category: string;
  readonly trustOrigin: string;
  readonly approvalCacheKey?: string;
  readonly finalInput: Readonly<Record<string, unknown>>;
  readonly conversationContext?: unknown;
  readonly pathFields?: readonly string[];
  readonly ownerPluginSandboxRoot?: string;
  readonly mcpServerId?: string;
  readonly pluginId?: string;
  readonly workerId?: string;
  readonly executionCwd?: string;
  /** Names the way in which a command would run. */
  readonly executionPlan?: string;
}

/** What the verdict depends on beside the call: who gave it, and how. */
export type VerdictScope = Readonly<
  Partial<
    Record<
      | 'mode'
      | 'provider'
      | 'model'
      | 'fallbackOnError'
      | 'providerBaseUrl'
      | 'marketplaceProviderPresetId'
      | 'vertexProject'
      | 'vertexLocation',
      string
    >
  >
>;

/**
 * Two hashes instead of one let lookup tell a call that is unknown from one that was reviewed
 * under other settings.
 */
interface CachedVerdict {
  readonly key: string;
  readonly verdict: RiskVerdict;
  readonly expiresAt: number;
  readonly invalidationKey: string;
}

export type VerdictLookup =
  | { readonly hit: true; readonly verdict: RiskVerdict; readonly reason: 'hit' }
  | { readonly hit: false; readonly reason: Exclude<VerdictCacheReason, 'hit'> };

/**
 * Keeps neighbouring texts apart: without it 'ab' and 'c' would give the same key as 'a' and 'bc'.
 */
const SEPARATOR = '\u001f';

/** Where the call runs belongs to it: the same words may do harm in another folder. */
export function reviewerCacheKey(call: ReviewedCall): string {
  const { toolName, source, category, trustOrigin, approvalCacheKey = '', finalInput, conversationContext } = call;
  const { pathFields, ownerPluginSandboxRoot, mcpServerId, pluginId, workerId, executionCwd, executionPlan } = call;
  // A field of ReviewedCall counts only if it is listed here or in texts. One left out of both
  // would let calls that differ in it share a verdict.
  const place = { pathFields, ownerPluginSandboxRoot, mcpServerId, pluginId, workerId, executionCwd, executionPlan };
  const texts = [
    toolName,
    source,
    category,
    trustOrigin,
    approvalCacheKey,
    canonicalStringify(finalInput),
    canonicalStringify({ conversationContext: conversationContext ?? null }),
    canonicalStringify(place),
  ];
  return sha256Hex(texts.join(SEPARATOR));
}

const invalidationKeyOf = (scope: VerdictScope): string => sha256Hex(canonicalStringify(scope));

/**
 * A function, so that the home is looked up for each new cache and not once at import.
 */
export const verdictCachePath = (): string => join(qorHome(), CONFIG_TRUST_FILES.verdictCache);

export class VerdictCache {
  readonly #path: string;
  #entries: CachedVerdict[] | undefined;
  #isMemoryOnly = false;
  /**
   * The end of the queue of writes; each new write is hung behind it.
   */
  #rewrites: Promise<void> = Promise.resolve();

  constructor(path: string = verdictCachePath()) {
    this.#path = path;
  }

  /** Nothing is written as long as the user has not looked at what is in the file. */
  get unverified(): boolean {
    // Loading comes first because it is what sets #isMemoryOnly.
    this.#load();
    return this.#isMemoryOnly || !isWritable(this.#path);
  }

  lookup(call: ReviewedCall, scope: VerdictScope): VerdictLookup {
    const entries = this.#load();
    const key = reviewerCacheKey(call);
    const invalidationKey = invalidationKeyOf(scope);
    const now = Date.now();
    const dead = new Set<CachedVerdict>();
    let reason: Exclude<VerdictCacheReason, 'hit'> | undefined;
    let live: CachedVerdict | undefined;
    // Newest first, since store adds an entry without removing an older one for the same call. The
    // search ends at the first live entry, so dead ones behind it stay until a later pass.
    for (const entry of entries.toReversed().filter((candidate) => candidate.key === key)) {
      const isStale = entry.invalidationKey !== invalidationKey;
      if (!isStale && entry.expiresAt >= now) {
        live = entry;
        break;
      }
      dead.add(entry);
      // The newest dead entry names the reason: if it is stale and an older one has expired, the
      // answer is 'miss-stale'. A live entry found after it is still a hit.
      reason ??= isStale ? 'miss-stale' : 'miss-expired';
    }
    if (dead.size > 0) {
      this.#entries = entries.filter((entry) => !dead.has(entry));
      // The answer doesn't wait for the file; whoever needs the write finished calls flush.
      void this.#rewrite().catch(() => undefined); // it has been logged
    }
    return live
      ? { hit: true, verdict: live.verdict, reason: 'hit' }
      : { hit: false, reason: reason ?? 'miss-not-found' };
  }

  async store(call: ReviewedCall, scope: VerdictScope, { level, reason }: RiskVerdict): Promise<void> {
    const now = Date.now();
    const entry: CachedVerdict = {
      key: reviewerCacheKey(call),
      verdict: { level, reason },
      expiresAt: now + LIFETIME_MS,
      invalidationKey: invalidationKeyOf(scope),
    };
    // Expired entries go before the cut, so that they don't take places from living ones.
    const living = [...this.#load(), entry].filter(({ expiresAt }) => expiresAt >= now);
    this.#entries = living.slice(-MAX_ENTRIES);
    await this.#rewrite().catch(() => undefined); // the verdict holds for this run all the same
  }

  /**
   * Drops the verdicts given under other settings and answers how many there were. The file is
   * written only if any were dropped.
   */
  async invalidateMismatching(scope: VerdictScope): Promise<number> {
    const entries = this.#load();
    const invalidationKey = invalidationKeyOf(scope);
    const kept = entries.filter((entry) => entry.invalidationKey === invalidationKey);
    this.#entries = kept;
    if (kept.length < entries.length) await this.#rewrite().catch(() => undefined);
    return entries.length - kept.length;
  }

  /** Also for what is begun while it waits. */
  async flush(): Promise<void> {
    // If another write was queued during the wait, #rewrites is a new promise and the loop goes
    // round again. It ends when the promise just awaited is still the last.
    for (let seen: Promise<void> | undefined; seen !== this.#rewrites;) {
      seen = this.#rewrites;
      await seen.catch(() => undefined);
    }
  }

  #load(): CachedVerdict[] {
    this.#entries ??= this.#read();
    return this.#entries;
  }

  #read(): CachedVerdict[] {
    try {
      const file = readTrustedConfigFile(this.#path);
      // Stays so for the life of this object: it starts empty, keeps new verdicts in memory and
      // leaves the file as it is.
      if (file.status === 'untrusted') this.#isMemoryOnly = true;
      return file.status === 'trusted' ? parseJsonlLines(file.bytes.toString('utf8')).flatMap(parseLine) : [];
    } catch (error) {
      log.warn('failed to read cache: %s', errorMessageOf(error));
      return [];
    }
  }

  #rewrite(): Promise<void> {
    if (this.unverified) return Promise.resolve();
    // The catch lets this write run even if the one before it failed.
    const rewrite = this.#rewrites
      .catch(() => undefined)
      .then(() =>
        withFileLock(this.#path, () => {
          // The text is made only when the write has its turn, so it holds the newest list. Of two
          // quick stores, the first write may already contain both entries.
          const text = this.#load().map((entry) => `${JSON.stringify(entry)}\n`);
          writeTrustedConfigFile(this.#path, 'save reviewed calls', text.join(''));
        }),
      );
    this.#rewrites = rewrite;
    // Logs here once for all callers. The promise returned still rejects, which is why each caller
    // adds a catch of its own.
    rewrite.catch((error: unknown) => log.warn('failed to rewrite pruned cache: %s', errorMessageOf(error)));
    return rewrite;
  }
}

/**
 * Turns the exception of the check into a yes or no, so that an untrusted file means no writing
 * instead of an error.
 */
function isWritable(path: string): boolean {
  try {
    assertConfigWriteTrusted(path, 'save reviewed calls');
    return true;
  } catch {
    return false;
  }
}

/**
 * Gives a list of one or none for flatMap, so a damaged line costs only its own verdict.
 */
function parseLine(line: string): CachedVerdict[] {
  try {
    const entry: unknown = JSON.parse(line);
    if (isCachedVerdict(entry)) return [entry];
  } catch {
    // Told below.
  }
  log.warn('skipping malformed cache line: %s', line.trim().slice(0, 80));
  return [];
}

/**
 * The file's content is unknown until checked here; lookup then compares and returns these fields
 * without testing them again.
 */
const isCachedVerdict = (entry: unknown): entry is CachedVerdict =>
  isRecord(entry) &&
  typeof entry.key === 'string' &&
  typeof entry.invalidationKey === 'string' &&
  typeof entry.expiresAt === 'number' &&
  isRecord(entry.verdict) &&
  isRiskLevel(entry.verdict.level) &&
  typeof entry.verdict.reason === 'string';
