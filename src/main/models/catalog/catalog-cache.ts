/*
 * Stores model catalogs on disk and reads them back; a failed read of a pointer or document comes
 * back as a reason, while a failed write rejects. To put a catalog in force, a caller writes the
 * document, then the pointer, and may prune after that. readCatalogInForce goes from the pointer
 * to the document that it names. Nothing is held in memory between calls, so the folder is the
 * only state. The time of the last attempt lies there too, in a file of its own.
 */
import { chmod, lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '../../../shared/is-record.ts';
import type { ModelCatalog } from '../../../shared/models/catalog.ts';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { SHA256_HEX_PATTERN } from '../../files/digest.ts';
import { qorHome } from '../../home/qor-home.ts';
import { canonicalCatalogJson, validateModelCatalog } from './catalog-document.ts';
import { readModelCatalogFile } from './read-catalog-file.ts';

// Downloaded catalogues, each in a file named by its hash, and a pointer to the one in force. The pointer is
// written last, so it never names a document that is not there whole.

const CATALOG_FILE_CAP = 16_777_216;

const POINTER_CAP = 65_536;
const KEPT_DOCUMENTS = 5;
const POINTER_FILE = 'current.json';
const ATTEMPT_FILE = 'last-attempt.txt';
/**
 * Keeps pruning away from the pointer, the attempt file and other names in the folder.
 */
const DOCUMENT_NAME = /^[0-9a-f]{64}\.json$/;

export interface ModelCatalogPointer {
  version: 1;
  sha256: string;
  etag?: string;
  checkedAt: string;
}

export type CatalogRead<T> = { ok: true; value: T } | { ok: false; reason: string };

export const modelCatalogFolder = (): string => join(qorHome(), 'model-catalog');

const message = (error: unknown) => (error instanceof Error ? error.message : String(error));
const isAbsent = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';
const documentPath = (folder: string, sha256: string) => join(folder, `${sha256}.json`);

async function ensureFolder(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: OWNER_ONLY_FOLDER });
  // mkdir sets the mode only on a folder that it creates, so chmod brings an existing one to
  // owner-only as well.
  await chmod(folder, OWNER_ONLY_FOLDER);
}

export async function readModelCatalogPointer(folder: string): Promise<CatalogRead<ModelCatalogPointer>> {
  let text: string;
  try {
    await ensureFolder(folder);
    text = await readModelCatalogFile(join(folder, POINTER_FILE), POINTER_CAP);
  } catch (error) {
    // A missing pointer gets the fixed reason absent, so a caller can tell an empty cache from a
    // damaged one.
    return { ok: false, reason: isAbsent(error) ? 'absent' : `pointer unreadable: ${message(error)}` };
  }
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    return { ok: false, reason: 'pointer is not JSON' };
  }
  const pointer = parsePointer(value);
  return pointer ? { ok: true, value: pointer } : { ok: false, reason: 'pointer is malformed' };
}

/**
 * Returns a new object with the known fields only. An etag may be missing, but one of a wrong type
 * makes the whole pointer malformed, as does a time that Date.parse cannot read.
 */
function parsePointer(value: unknown): ModelCatalogPointer | undefined {
  if (!isRecord(value) || value.version !== 1) return undefined;
  const { sha256, etag, checkedAt } = value;
  if (typeof sha256 !== 'string' || !SHA256_HEX_PATTERN.test(sha256)) return undefined;
  if (typeof checkedAt !== 'string' || Number.isNaN(Date.parse(checkedAt))) return undefined;
  if (etag !== undefined && typeof etag !== 'string') return undefined;
  return { version: 1, sha256, ...(etag !== undefined && { etag }), checkedAt };
}

export async function writeModelCatalogPointer(
  folder: string,
  pointer: Omit<ModelCatalogPointer, 'version'>,
): Promise<void> {
  await writeUtf8FileAtomic(join(folder, POINTER_FILE), `${JSON.stringify({ version: 1, ...pointer })}\n`);
}

export async function readCatalogDocument(path: string): Promise<CatalogRead<ModelCatalog>> {
  try {
    const value: unknown = JSON.parse(await readModelCatalogFile(path, CATALOG_FILE_CAP));
    return { ok: true, value: validateModelCatalog(value) };
  } catch (error) {
    return { ok: false, reason: message(error) };
  }
}

export async function readCachedCatalog(folder: string, sha256: string): Promise<CatalogRead<ModelCatalog>> {
  const read = await readCatalogDocument(documentPath(folder, sha256));
  // A failed read passes through with its own reason. A valid document is still refused if it lies
  // under another hash, for instance after a file was renamed.
  if (!read.ok || read.value.sha256 === sha256) return read;
  return { ok: false, reason: 'the cached catalog is not the one that its name says' };
}

export async function readCatalogInForce(
  folder: string,
): Promise<CatalogRead<{ pointer: ModelCatalogPointer; document: ModelCatalog }>> {
  const pointer = await readModelCatalogPointer(folder);
  if (!pointer.ok) return pointer;
  const document = await readCachedCatalog(folder, pointer.value.sha256);
  return document.ok ? { ok: true, value: { pointer: pointer.value, document: document.value } } : document;
}

export async function writeCachedCatalog(folder: string, document: ModelCatalog): Promise<void> {
  await writeUtf8FileAtomic(documentPath(folder, document.sha256), canonicalCatalogJson(document));
}

/** The time of the last attempt to download, whatever became of it. */
export async function readLastAttempt(folder: string): Promise<string | undefined> {
  // A missing file and an unreadable one both give undefined, so a failure here looks like no
  // attempt yet.
  return readModelCatalogFile(join(folder, ATTEMPT_FILE), POINTER_CAP).catch(() => undefined);
}

export async function writeLastAttempt(folder: string, time: string): Promise<void> {
  await writeUtf8FileAtomic(join(folder, ATTEMPT_FILE), time);
}

export async function pruneModelCatalogCache(folder: string, current: string, previous?: string): Promise<void> {
  const names = (await readdir(folder)).filter((name) => DOCUMENT_NAME.test(name));
  // lstat does not follow links, so a symbolic link is no file here and is neither counted nor
  // removed. A file that vanished meanwhile drops out too.
  const found = await Promise.all(
    names.map(async (name) => ({ name, status: await lstat(join(folder, name)).catch(() => undefined) })),
  );
  const files = found
    .filter(({ status }) => status?.isFile())
    .toSorted((a, b) => b.status!.mtimeMs - a.status!.mtimeMs || (a.name < b.name ? -1 : 1));
  // These two stay however old they are, and they take up places among the five.
  const kept = new Set([current, previous].flatMap((sha256) => (sha256 ? [`${sha256}.json`] : [])));
  // The newest files fill the places that are left. With eight files, among them the current and
  // the previous, the three newest others stay and three are removed.
  for (const { name } of files) if (kept.size < KEPT_DOCUMENTS) kept.add(name);
  await Promise.all(files.filter(({ name }) => !kept.has(name)).map(({ name }) => rm(join(folder, name))));
}
