import type { ModelCatalog } from '../../../shared/models/catalog.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { SHA256_HEX_PATTERN, sha256Hex } from '../../files/digest.ts';

// The model catalogue as a document: one canonical text, and a hash by which it is named and checked.

/** Names where the data comes from, in the built-in snapshot as in a download. */
export const MODEL_CATALOG_SOURCE = 'Public model data';

/** Below this depth each entry, a model, stands on a line of its own. */
const COMPACT_DEPTH = 4;

export function canonicalCatalogJson(value: unknown, depthLimit = COMPACT_DEPTH): string {
  return `${canonicalText(value, depthLimit, 0)}\n`;
}

function canonicalText(value: unknown, depthLimit: number, depth: number): string {
  if (depth >= depthLimit || !isRecord(value)) return JSON.stringify(value);
  const members = Object.keys(value)
    .filter((key) => value[key] !== undefined)
    .toSorted()
    .map(
      (key) => `${'  '.repeat(depth + 1)}${JSON.stringify(key)}: ${canonicalText(value[key], depthLimit, depth + 1)}`,
    );
  return members.length === 0 ? '{}' : `{\n${members.join(',\n')}\n${'  '.repeat(depth)}}`;
}

export function catalogContentHash(document: Omit<ModelCatalog, 'sha256'>): string {
  return sha256Hex(canonicalCatalogJson({ ...document, sha256: undefined }));
}

/** A document is trusted as it was normalised; what is checked is that it is whole and from where it says. */
export function validateModelCatalog(value: unknown): ModelCatalog {
  if (!isRecord(value)) throw new Error('model catalog is not an object');
  const { schemaVersion, sha256, provenance, license, providers } = value;
  if (schemaVersion !== 1) throw new Error(`model catalog schema version ${String(schemaVersion)} is not 1`);
  if (!isSha256(sha256)) throw new Error('model catalog has no sha256');
  if (
    !isRecord(provenance) ||
    provenance.source !== MODEL_CATALOG_SOURCE ||
    !isRecord(license) ||
    license.spdx !== 'MIT' ||
    !isRecord(providers)
  ) {
    throw new Error('model catalog is missing its provenance, license or providers');
  }
  const fault = checkCatalogProvenance(provenance);
  if (fault) throw new Error(`model catalog provenance ${fault}`);
  const document = value as unknown as ModelCatalog;
  const computed = catalogContentHash(document);
  if (computed !== sha256) throw new Error(`model catalog content hashes to ${computed}, not its stated ${sha256}`);
  return document;
}

const isSha256 = (value: unknown): value is string => typeof value === 'string' && SHA256_HEX_PATTERN.test(value);
const isRevision = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{40}(?:[0-9a-f]{24})?$/.test(value);
const isDate = (value: unknown) => typeof value === 'string' && !Number.isNaN(Date.parse(value));

export function checkCatalogProvenance(provenance: Readonly<Record<string, unknown>>): string | undefined {
  const { url, fetchedAt, etag, rawSha256, inputSha256, upstreamHeadAtFetch, upstreamSchemaBlob } = provenance;
  if (typeof url !== 'string' || !url.startsWith('https://')) return 'has no https url';
  if (!isDate(fetchedAt)) return 'has no fetch time';
  if (etag !== undefined && typeof etag !== 'string') return 'has a malformed etag';
  if (!isSha256(rawSha256)) return 'has no download sha256';
  if (!isSha256(inputSha256)) return 'has no input sha256';
  if (upstreamHeadAtFetch !== undefined && !isRevision(upstreamHeadAtFetch)) return 'has a malformed upstream head';
  if (upstreamSchemaBlob !== undefined && !isRevision(upstreamSchemaBlob)) return 'has a malformed schema blob';
  if (provenance.schemaVersion !== 1) return `names schema version ${String(provenance.schemaVersion)}`;
  return undefined;
}
