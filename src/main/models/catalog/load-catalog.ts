/*
 * Picks one catalogue at start and reports where it came from. A pin in the environment decides
 * alone, and its failure is thrown. Without a pin the built-in snapshot is loaded first and then
 * compared with the cached download by fetch time; a cache that cannot be used only costs the
 * download.
 */
import { isAbsolute, join } from 'node:path';
import type { ModelCatalog } from '../../../shared/models/catalog.ts';
import { getHostResources } from '../../composition/host-resources.ts';
import { SHA256_HEX_PATTERN } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import {
  modelCatalogFolder,
  readCachedCatalog,
  readCatalogDocument,
  readCatalogInForce,
  type CatalogRead,
} from './catalog-cache.ts';

// Which catalogue this process runs with: the one that the environment names, else the newer of the last
// download and the one that came with the application.

const log = createLogger('model-catalog');

export interface LoadedCatalog {
  document: ModelCatalog;
  origin: 'pinned' | 'bundled' | 'cache';
}

export interface LoadCatalogOptions {
  env?: Readonly<Record<string, string | undefined>>;
  dir?: string;
  loadBundled?: () => Promise<ModelCatalog>;
}

/**
 * The default path is worked out at the call, so a start pinned to a hash or a path never asks for
 * the host resources.
 */
export async function loadBundledCatalog(resourcePath = getHostResources().resourcePath): Promise<ModelCatalog> {
  const read = await readCatalogDocument(join(resourcePath, 'model-catalog.json'));
  if (!read.ok) throw new Error(`the built-in model catalog cannot be used: ${read.reason}`);
  return read.value;
}

export async function loadModelCatalog({
  env = process.env,
  dir = modelCatalogFolder(),
  loadBundled = () => loadBundledCatalog(),
}: LoadCatalogOptions = {}): Promise<LoadedCatalog> {
  const pin = env.QOR_MODEL_CATALOG?.trim();
  if (pin) {
    // Whoever pins a catalogue wants that one: any other would answer differently without a word.
    const read = await readPinned(pin, dir, loadBundled);
    if (!read.ok) throw new Error(`QOR_MODEL_CATALOG=${pin} cannot be used: ${read.reason}`);
    return { document: read.value, origin: 'pinned' };
  }

  // This comes before the cache is read, so an unusable snapshot ends the start even when a good
  // download exists.
  const bundled = await loadBundled();
  const cached = await readCatalogInForce(dir);
  if (!cached.ok) {
    // Having no download yet is an ordinary state and is not logged.
    if (cached.reason !== 'absent') {
      log.warn({ reason: cached.reason }, 'cached model catalog unusable; using the bundled snapshot');
    }
    return { document: bundled, origin: 'bundled' };
  }
  const { document } = cached.value;
  // Only a strictly older download loses; at equal times the cache wins.
  return fetchedAt(document) < fetchedAt(bundled)
    ? { document: bundled, origin: 'bundled' }
    : { document, origin: 'cache' };
}

const fetchedAt = (catalog: ModelCatalog) => Date.parse(catalog.provenance.fetchedAt);

async function readPinned(
  pin: string,
  dir: string,
  loadBundled: () => Promise<ModelCatalog>,
): Promise<CatalogRead<ModelCatalog>> {
  if (pin === 'bundled') return { ok: true, value: await loadBundled() };
  // The hash is tried before the path, and a relative path such as "models.json" matches neither
  // and is refused.
  if (SHA256_HEX_PATTERN.test(pin)) return readCachedCatalog(dir, pin);
  if (isAbsolute(pin)) return readCatalogDocument(pin);
  return { ok: false, reason: 'it must be bundled, the sha256 of a cached catalog, or an absolute path' };
}
