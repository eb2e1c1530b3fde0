import type { ModelCatalog } from '../../../shared/models/catalog.ts';
import { runWithDeadline } from '../../files/deadline.ts';
import { sha256Hex } from '../../files/digest.ts';
import {
  fetchPublicHttpResponse,
  type FetchFunction,
  type HostResolver,
} from '../../permissions/network/safe-fetch.ts';
import { buildModelCatalog } from './build-catalog.ts';
import {
  pruneModelCatalogCache,
  readCatalogInForce,
  readLastAttempt,
  writeCachedCatalog,
  writeLastAttempt,
  writeModelCatalogPointer,
} from './catalog-cache.ts';
import { validateModelCatalog } from './catalog-document.ts';
import { readCappedCatalogBody } from './download-body.ts';
import type { CatalogDiagnostic } from './normalize-catalog.ts';

// One look whether newer model data is published. What it finds holds from the next start on.

export const CATALOG_REFRESH_WINDOW_MS = 24 * 60 * 60 * 1000;

const REQUEST_DEADLINE_MS = 30_000;

export interface CatalogRefreshOptions {
  dir: string;
  url: string;
  /** The catalogue that this process runs with. */
  reference: ModelCatalog;
  fetchImpl?: FetchFunction;
  resolveHost?: HostResolver;
  signal?: AbortSignal;
  /** Looks even when it looked a short while ago. */
  force?: boolean;
  now?: () => number;
  timeoutMs?: number;
}

export type CatalogRefreshResult =
  | { status: 'fresh' | 'not-modified'; sha256: string }
  | { status: 'throttled' }
  | { status: 'updated'; sha256: string; diagnostics: CatalogDiagnostic[] }
  | { status: 'failed'; reason: string };

export async function checkModelCatalogRefresh(options: CatalogRefreshOptions): Promise<CatalogRefreshResult> {
  try {
    return await check(options);
  } catch (error) {
    return { status: 'failed', reason: error instanceof Error ? error.message : String(error) };
  }
}

async function check(options: CatalogRefreshOptions): Promise<CatalogRefreshResult> {
  const { dir, reference, signal, now = Date.now } = options;
  throwIfAborted(signal);
  const inForce = await readCatalogInForce(dir);
  const pointer = inForce.ok ? inForce.value.pointer : undefined;

  const started = now();
  const isRecent = (time: string | undefined) => {
    const age = time === undefined ? Number.NaN : started - Date.parse(time);
    return age >= 0 && age < CATALOG_REFRESH_WINDOW_MS; // a time to come, after a changed clock, is no reason to wait
  };
  if (!options.force) {
    if (pointer && isRecent(pointer.checkedAt)) return { status: 'fresh', sha256: pointer.sha256 };
    if (isRecent(await readLastAttempt(dir))) return { status: 'throttled' };
  }
  throwIfAborted(signal);
  await writeLastAttempt(dir, new Date(started).toISOString());

  const download = await request(options, pointer?.etag);
  throwIfAborted(signal);
  const checkedAt = new Date(now()).toISOString();
  if (download === 'not-modified') {
    const { version: _version, ...unchanged } = pointer!; // only a stored tag can be answered so
    await writeModelCatalogPointer(dir, { ...unchanged, checkedAt });
    return { status: 'not-modified', sha256: unchanged.sha256 };
  }

  const { body, etag } = download;
  const { document, diagnostics } = buildModelCatalog(parse(body), reference.license, {
    url: options.url,
    fetchedAt: checkedAt,
    ...(etag && { etag }),
    rawSha256: sha256Hex(body),
  });
  try {
    validateModelCatalog(document);
  } catch (error) {
    throw new Error(`refreshed catalog rejected: ${(error as Error).message}`, { cause: error });
  }
  refuseShrunken(document, reference);

  throwIfAborted(signal);
  await writeCachedCatalog(dir, document);
  await pruneModelCatalogCache(dir, document.sha256, pointer?.sha256);
  await writeModelCatalogPointer(dir, { sha256: document.sha256, ...(etag && { etag }), checkedAt });
  return { status: 'updated', sha256: document.sha256, diagnostics };
}

function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw new Error('aborted');
}

async function request(
  { url, fetchImpl, resolveHost, signal: callerAbortSignal, timeoutMs = REQUEST_DEADLINE_MS }: CatalogRefreshOptions,
  etag: string | undefined,
): Promise<'not-modified' | { body: Buffer; etag: string | undefined }> {
  const result = await runWithDeadline(
    async (signal) => {
      const response = await fetchPublicHttpResponse(url, {
        method: 'GET',
        credentials: 'omit',
        headers: { accept: 'application/json', ...(etag && { 'if-none-match': etag }) },
        maxRedirects: 0,
        timeoutMs,
        signal,
        fetchImpl,
        resolveHost,
      });
      if (response.status === 200) {
        return { body: await readCappedCatalogBody(response, signal), etag: response.headers.get('etag') ?? undefined };
      }
      await response.body?.cancel();
      return response.status;
    },
    {
      deadlineMs: timeoutMs,
      callerAbortSignal,
      createDeadlineError: (deadline) => new Error(`headers and body did not arrive within ${deadline} ms`),
    },
  );
  if (result.ok) {
    if (typeof result.value !== 'number') return result.value;
    if (result.value === 304 && etag) return 'not-modified';
    throw new Error(`${url} answered ${result.value}`);
  }
  if (result.reason === 'caller-abort') throw new Error('aborted');
  throw result.reason === 'deadline' ? result.error : new Error(`request failed: ${result.error.message}`);
}

function parse(body: Buffer): unknown {
  try {
    return JSON.parse(body.toString('utf8'));
  } catch {
    throw new Error('response is not JSON');
  }
}

/** A document that lost most of its models was cut or changed its form; the old one knows more. */
function refuseShrunken(document: ModelCatalog, reference: ModelCatalog): void {
  const [models, before] = [document, reference].map((catalog) =>
    Object.values(catalog.providers).reduce((sum, provider) => sum + Object.keys(provider.models).length, 0),
  ) as [number, number];
  if (models === 0 || models * 2 < before) {
    throw new Error(`refreshed catalog lists ${models} models where the one in force lists ${before}`);
  }
}
