/*
 * Keeps the full text of tool results on disk, in a `tool-results` folder under the session's own
 * folder. Each result takes two files whose shared base name is a hash of the tool-use id: `.txt`
 * for the text and `.json` for its description, which carries the SHA-256 of the text. Writing
 * skips files that already match, and loading hands a text out only when the description agrees
 * with it. Cleanup works on the same hashed names. No state is held in memory, so each call finds
 * its files again from the two ids.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join, parse } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ToolResultMessage, ToolResultTruncation } from '../../../shared/chat-message.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { TOOL_RESULT_BYTE_CAP } from '../../conversation/history/output-capture.ts';
import { OWNER_ONLY_FOLDER, writeUtf8FileAtomicSync } from '../../files/atomic-write.ts';
import { sha256Hex } from '../../files/digest.ts';
import { createLogger } from '../../logging/logger.ts';
import type { ToolResultArtifact } from '../contracts.ts';
import { isSafeSessionId, type SessionFolders } from '../session-folders.ts';
import { EPOCH, parseToolResultTruncation } from '../tool-result-meta.ts';

const log = createLogger('sessions');

/** The largest text that is kept of one tool result, in bytes. */
export const TOOL_RESULT_ARTIFACT_MAX_BYTES = TOOL_RESULT_BYTE_CAP;

// The whole text of each tool result that the conversation holds only a note of: a file for the text, and one that says
// whose text it is.
export class ToolResultArtifacts {
  readonly #folders: SessionFolders;

  constructor(folders: SessionFolders) {
    this.#folders = folders;
  }

  toolResultArtifactPaths(
    sessionId: string,
    toolUseId: string,
  ): { key: string; contentPath: string; metaPath: string } {
    const key = toolResultArtifactKey(toolUseId);
    const base = join(this.#folder(sessionId), key);
    return { key, contentPath: `${base}.txt`, metaPath: `${base}.json` };
  }

  writeToolResultArtifact(sessionId: string, row: ToolResultMessage, truncated: ToolResultTruncation): boolean {
    const { toolUseId, toolName, content } = row;
    const byteLength = Buffer.byteLength(content);
    // The cap counts UTF-8 bytes, not characters, and a text of exactly the cap is still kept. On
    // false nothing is written, and files from an earlier write under the same id stay as they
    // are.
    if (byteLength > TOOL_RESULT_ARTIFACT_MAX_BYTES) {
      const fields = { sessionId, toolUseId, byteLength, cap: TOOL_RESULT_ARTIFACT_MAX_BYTES };
      log.warn(fields, 'tool_result artifact skipped because it exceeds the host storage cap');
      return false;
    }
    const { contentPath, metaPath } = this.toolResultArtifactPaths(sessionId, toolUseId);
    // `toolName` is left out rather than set to undefined, because the strict comparison in
    // `isStored` tells a missing key from an undefined one and JSON never brings the latter back.
    const description = {
      toolUseId,
      ...(toolName !== undefined && { toolName }),
      truncated,
      sha256: sha256Hex(content),
    };
    // A conversation is saved often, and its old results are the same each time.
    if (isStored(metaPath, description) && sizeOf(contentPath) === byteLength) return true;
    this.#folders.ensureSessionFolder(sessionId);
    mkdirSync(this.#folder(sessionId), { recursive: true, mode: OWNER_ONLY_FOLDER });
    // The text goes first. If the process stops between the two writes, the description is missing
    // or carries the hash of the former text, and loading answers null instead of pairing the
    // wrong two.
    writeUtf8FileAtomicSync(contentPath, content);
    writeUtf8FileAtomicSync(metaPath, JSON.stringify({ ...description, createdAt: new Date().toISOString() }, null, 2));
    return true;
  }

  loadToolResultArtifact(sessionId: string, toolUseId: string): ToolResultArtifact | null {
    if (!isSafeSessionId(sessionId) || !toolUseId) return null;
    const { contentPath, metaPath } = this.toolResultArtifactPaths(sessionId, toolUseId);
    try {
      const text = readOrMissing(metaPath);
      // A result that was never stored is an ordinary null without a warning; malformed JSON and
      // other read errors end in the catch below and are logged.
      const content = text === undefined ? undefined : readOrMissing(contentPath);
      if (text === undefined || content === undefined) return null;
      const meta: unknown = JSON.parse(text);
      const truncated = isRecord(meta) ? parseToolResultTruncation(meta.truncated) : undefined;
      // A description without a hash fails here too, since undefined never equals the computed
      // one.
      if (!isRecord(meta) || !truncated || meta.toolUseId !== toolUseId || meta.sha256 !== sha256Hex(content))
        return null;
      return {
        toolUseId,
        ...(typeof meta.toolName === 'string' && { toolName: meta.toolName }),
        content,
        truncated,
        sha256: meta.sha256,
        createdAt: typeof meta.createdAt === 'string' ? meta.createdAt : EPOCH,
      };
    } catch (error) {
      log.warn(`loadToolResultArtifact failed for ${sessionId}/${toolUseId}: %s`, errorMessageOf(error));
      return null;
    }
  }

  /** `keptElsewhere` is asked only when something would go; without its answer everything stays. */
  cleanup(sessionId: string, keep: ReadonlySet<string>, keptElsewhere: () => ReadonlySet<string> | undefined): void {
    const folder = this.#folder(sessionId);
    // `keep` holds hashed keys, not tool-use ids. Stripping the extension gives the same key for
    // `<key>.txt` and `<key>.json`, so both files of a result stay or go together.
    const unused = namesIn(folder).filter((name) => !keep.has(parse(name).name));
    // An undefined answer stops the removal, while an empty set lets every unused file go.
    const others = unused.length > 0 ? keptElsewhere() : undefined;
    if (!others) return;
    for (const name of unused.filter((file) => !others.has(parse(file).name))) {
      try {
        // Caught file by file, so that one failure does not keep the rest from being removed.
        rmSync(join(folder, name));
      } catch (error) {
        log.warn(`cleanupToolResultArtifacts: failed to remove ${name}: ${errorMessageOf(error)}`);
      }
    }
  }

  #folder(sessionId: string): string {
    return join(this.#folders.folder(sessionId), 'tool-results');
  }
}

/** Ids may hold any characters and differ in case alone, which file names may not. */
export const toolResultArtifactKey = (toolUseId: string): string => sha256Hex(toolUseId);

function isStored(metaPath: string, description: object): boolean {
  try {
    // `createdAt` is set aside because it differs at each write; comparing it would make every
    // save rewrite the files. A missing or malformed description counts as not stored.
    const { createdAt: _created, ...stored } = JSON.parse(readFileSync(metaPath, 'utf8')) as Record<string, unknown>;
    return isDeepStrictEqual(stored, description);
  } catch {
    return false;
  }
}

/**
 * A missing file gives undefined, which equals no byte length and so leads to a fresh write.
 */
const sizeOf = (path: string): number | undefined => statSync(path, { throwIfNoEntry: false })?.size;

function readOrMissing(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

/**
 * An unreadable or missing folder counts as empty, so cleanup ends there without asking
 * `keptElsewhere`.
 */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
