/*
 * Stores captured output as two files, a .bin with the bytes and a .json record that names the
 * session, the tool use and the digest. Starting a capture cleans up, measures what is kept and
 * reserves the largest possible size, all without awaiting, so no other start in this process can
 * slip in between. Reading finds the record first and then checks the bytes against it. Pruning
 * goes by the records, while bytes without one are treated as leftovers at the next start. The
 * folder is verified again around these steps, since it may have been exchanged meanwhile.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, rmSync } from 'node:fs';
import { constants, copyFile, rm } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import type { OutputCaptureMeta } from '../../../shared/chat-message.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isValidToolUseId } from '../../../shared/tool-use-id.ts';
import {
  CAPTURE_ID_PATTERN,
  parseOutputCaptureMeta,
  TOOL_RESULT_BYTE_CAP,
} from '../../conversation/history/output-capture.ts';
import { writeUtf8FileAtomic } from '../../files/atomic-write.ts';
import { sha256Hex } from '../../files/digest.ts';
import { isSafeSessionId } from '../session-folders.ts';
import { ArtifactCapture } from './artifact-capture.ts';
import { capturePaths, type CapturePaths, parseCaptureFileName, readCaptureFile } from './capture-files.ts';
import { isOwn, ToolOutputFolder } from './tool-output-folder.ts';

/** Bytes of captured output that one session may hold; a running capture counts as large as it may get. */
export const SESSION_OUTPUT_LIMIT = 8 * TOOL_RESULT_BYTE_CAP;
const METADATA_LIMIT = 16 * 1024;

// All stores of the process see the captures that run, or two of them could fill one session's share twice.
const inFlight = new Map<string, Set<string>>();

/**
 * What #find has established: the record matched and the data file had the right size. The content
 * is still unchecked.
 */
interface Captured {
  folder: ToolOutputFolder;
  paths: CapturePaths;
  info: OutputCaptureMeta;
}

/** The output of commands that was too long for the conversation, byte for byte, a folder for each session. */
export class ToolOutputArtifactStore {
  readonly #sessionsFolder: string;

  constructor(sessionsFolder: string) {
    // A relative path would change its meaning with the working directory.
    if (typeof sessionsFolder !== 'string' || !isAbsolute(sessionsFolder)) {
      throw new TypeError('tool-output-sessions-directory-invalid');
    }
    this.#sessionsFolder = sessionsFolder;
  }

  /**
   * Creating also removes leftovers; opening for reading or pruning leaves them alone.
   */
  directories(sessionId: string, create: boolean): ToolOutputFolder {
    const folder = new ToolOutputFolder(this.#sessionsFolder, sessionId, create);
    // A crash leaves files behind that nobody will finish, and they would count against the session for good.
    if (create) removeLeftovers(folder);
    return folder;
  }

  /** A capture that cannot be kept is started all the same; it says at its end why there is nothing. */
  start(sessionId: string, toolUseId: string, prepare?: () => void): ArtifactCapture {
    // Invalid ids are the caller's mistake and throw. Whatever fails after this becomes a refused
    // capture.
    requireSessionId(sessionId);
    if (!isValidToolUseId(toolUseId)) throw new TypeError('tool-output-tool-use-id-invalid');
    const identity = { captureId: randomUUID() as string, sessionId, toolUseId };
    // The reason takes the place of the target, and nothing was reserved that would have to be
    // released.
    const refused = (target: 'session-limit' | 'write-failed') =>
      new ArtifactCapture({ ...identity, target, release: () => undefined });
    // Does nothing until a share is reserved, so the catch below can call it whichever step
    // failed.
    let release = () => {};
    try {
      prepare?.();
      const folder = this.directories(sessionId, true);
      // Two stores may reach one folder by different paths. The real path makes them share one set
      // of running captures.
      const key = folder.realPath;
      const running = inFlight.get(key) ?? new Set<string>();
      // The new capture is counted as well. With three running, four shares are reserved, so
      // finished output may fill the other four of the eight; one byte more is refused.
      const reserved = (running.size + 1) * TOOL_RESULT_BYTE_CAP;
      if (retainedBytes(folder, running) + reserved > SESSION_OUTPUT_LIMIT) return refused('session-limit');
      inFlight.set(key, running.add(identity.captureId));
      // The entry goes with its last capture, or the map would grow with each session ever used.
      release = () => {
        running.delete(identity.captureId);
        if (running.size === 0) inFlight.delete(key);
      };
      const paths = capturePaths(folder.path, toolUseId, identity.captureId);
      return new ArtifactCapture({ ...identity, target: { folder, paths }, release });
    } catch {
      release();
      return refused('write-failed');
    }
  }

  /** Whether the output is there, as far as that can be told without reading it. */
  validateReference(sessionId: string, toolUseId: string, reference: OutputCaptureMeta): boolean {
    if (!isSafeSessionId(sessionId) || !isValidToolUseId(toolUseId)) return false;
    const info = parseOutputCaptureMeta(reference);
    if (!info) return false;
    // An unavailable capture is a valid reference although nothing is stored for it; read answers
    // null in that case.
    return info.status === 'unavailable' || this.#find(sessionId, toolUseId, info) !== undefined;
  }

  /**
   * Null covers a malformed reference, an unavailable capture, missing files and changed content
   * alike.
   */
  read(sessionId: string, toolUseId: string, reference: OutputCaptureMeta): string | null {
    const info = parseOutputCaptureMeta(reference);
    if (!info || info.status === 'unavailable') return null;
    const captured = this.#find(sessionId, toolUseId, info);
    return (captured && readText(captured)) ?? null;
  }

  hasCaptures(sessionId: string): boolean {
    return existsSync(join(this.#sessionsFolder, sessionId, 'tool-output'));
  }

  /** Removes what is not to be kept. Files that are not what they should be are left for a person to look at. */
  prune(sessionId: string, keep: ReadonlySet<string>): void {
    requireSessionId(sessionId);
    // Checked before the first removal: one malformed id would protect nothing, so the whole call
    // is refused.
    if ([...keep].some((captureId) => !CAPTURE_ID_PATTERN.test(captureId))) {
      throw new TypeError('tool-output-capture-id-invalid');
    }
    try {
      const folder = this.directories(sessionId, false);
      const running = inFlight.get(folder.realPath);
      for (const name of readdirSync(folder.path)) {
        const file = parseCaptureFileName(name);
        // Goes by the records. Data files are removed together with theirs, and those that have
        // none are left to removeLeftovers.
        if (file?.kind !== 'json' || keep.has(file.captureId) || running?.has(file.captureId)) continue;
        removeCapture(sessionId, folder, join(folder.path, name));
      }
    } catch {
      // No folder, nothing to remove; one that was changed is not touched.
    }
  }

  async copy(sourceId: string, targetId: string, toolUseId: string, reference: OutputCaptureMeta): Promise<boolean> {
    requireSessionId(targetId);
    const info = parseOutputCaptureMeta(reference);
    // Compares the record and the size of the source but does not hash its bytes; a damaged copy
    // is noticed when it is read.
    const captured = info && info.status !== 'unavailable' && this.#find(sourceId, toolUseId, info);
    if (!captured) return false;
    const folder = new ToolOutputFolder(this.#sessionsFolder, targetId, true);
    const paths = capturePaths(folder.path, toolUseId, info.captureId);
    // An existing file is never overwritten: the copy fails instead. Where the file system can
    // share blocks, the copy is a clone, otherwise an ordinary one.
    await copyFile(captured.paths.data, paths.data, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    try {
      // Written last, since the record is what makes the data count as a finished capture. It
      // names the target session, as #find would reject the source's id there.
      await writeUtf8FileAtomic(paths.metadata, JSON.stringify({ sessionId: targetId, toolUseId, info }));
    } catch (error) {
      // Without a record nobody could read these bytes, yet they would count against the target's
      // limit.
      await rm(paths.data, { force: true });
      throw error;
    }
    return true;
  }

  /**
   * Undefined stands for anything that does not fit, including a folder that is missing or was
   * changed. Errors are not passed on.
   */
  #find(sessionId: string, toolUseId: string, info: OutputCaptureMeta): Captured | undefined {
    try {
      const folder = this.directories(sessionId, false);
      const paths = capturePaths(folder.path, toolUseId, info.captureId);
      const record = readRecord(paths.metadata);
      // All three must agree, so a record moved from another session or tool use does not match.
      // Both descriptions have been through parseOutputCaptureMeta before they are compared as
      // text.
      const isSame =
        record?.sessionId === sessionId &&
        record.toolUseId === toolUseId &&
        JSON.stringify(record.info) === JSON.stringify(info);
      const data = isSame ? lstatSync(paths.data, { throwIfNoEntry: false }) : undefined;
      // Verified after the files were looked at, so that an exchange of the folder in the meantime
      // discards the result.
      folder.verify();
      return data?.isFile() && data.size === info.capturedBytes ? { folder, paths, info } : undefined;
    } catch {
      return undefined;
    }
  }
}

function requireSessionId(sessionId: string): void {
  if (!isSafeSessionId(sessionId)) throw new TypeError('tool-output-session-id-invalid');
}

interface MetadataRecord {
  sessionId: string;
  toolUseId: string;
  info: OutputCaptureMeta;
}

/**
 * Gives undefined for a record of the wrong shape, a fourth key included, but throws when the file
 * cannot be read or parsed. Both callers catch that.
 */
function readRecord(path: string): MetadataRecord | undefined {
  const record: unknown = JSON.parse(readCaptureFile(path, METADATA_LIMIT).toString('utf8'));
  if (!isRecord(record) || Object.keys(record).length !== 3) return undefined;
  const { sessionId, toolUseId } = record;
  const info = parseOutputCaptureMeta(record.info);
  if (typeof sessionId !== 'string' || !isValidToolUseId(toolUseId) || !info) return undefined;
  return { sessionId, toolUseId, info };
}

function readText({ folder, paths, info }: Captured): string | undefined {
  try {
    const bytes = readCaptureFile(paths.data, TOOL_RESULT_BYTE_CAP);
    // The digest is compared on the raw bytes, before decoding can hide a difference.
    if (bytes.length !== info.capturedBytes || sha256Hex(bytes) !== info.sha256) return undefined;
    const decoder = new StringDecoder('utf8');
    // end() turns an unfinished character into a replacement character. For "ab" plus one byte of
    // 한, a partial capture gives "ab", while a complete one, whose source really ended there,
    // gives three characters.
    const text = decoder.write(bytes) + (info.status === 'complete' ? decoder.end() : '');
    folder.verify();
    return text.length === info.capturedChars ? text : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Removes a capture only when record, file name and content agree. A file that has been altered is
 * therefore kept.
 */
function removeCapture(sessionId: string, folder: ToolOutputFolder, metadata: string): void {
  try {
    folder.verify();
    const record = readRecord(metadata);
    if (record?.sessionId !== sessionId || record.info.status === 'unavailable') return;
    const paths = capturePaths(folder.path, record.toolUseId, record.info.captureId);
    // The path worked out from the record must be the file that was read, or a record under a
    // false name could point to the data of another capture.
    if (paths.metadata !== metadata || readText({ folder, paths, info: record.info }) === undefined) return;
    rmSync(paths.data);
    rmSync(metadata);
  } catch {
    // It stays, and is looked at again the next time.
  }
}

/**
 * Running captures are left out because their full share is already reserved; counting their files
 * too would charge them twice. Records do not count.
 */
function retainedBytes(folder: ToolOutputFolder, running: ReadonlySet<string>): number {
  let bytes = 0;
  for (const name of readdirSync(folder.path)) {
    const status = lstatSync(join(folder.path, name), { throwIfNoEntry: false });
    if (!status) continue; // a capture that ended just now
    // A folder or link in here makes the sum unreliable. The error ends in start, which refuses
    // the capture as "write-failed".
    if (!status.isFile()) throw new Error('tool-output-retained-file-invalid');
    const file = parseCaptureFileName(name);
    if (file && (file.kind === 'bin' || file.kind === 'part') && !running.has(file.captureId)) bytes += status.size;
  }
  return bytes;
}

function removeLeftovers(folder: ToolOutputFolder): void {
  try {
    const running = inFlight.get(folder.realPath);
    // Read once and kept as a set, so that the record of a .bin file can be looked up by name.
    const names = new Set(readdirSync(folder.path));
    for (const name of names) {
      const file = parseCaptureFileName(name);
      if (!file || file.kind === 'json' || running?.has(file.captureId)) continue;
      // A .bin with its .json is a finished capture. A .part file goes even if both exist, as it
      // is merely the name under which the bytes were first written.
      if (file.kind === 'bin' && names.has(name.replace(/bin$/, 'json'))) continue;
      const path = join(folder.path, name);
      const status = lstatSync(path, { bigint: true });
      // Directly before the removal, so that a path that now leads into an exchanged folder is not
      // deleted.
      folder.verify();
      if (status.isFile() && isOwn(status)) rmSync(path);
    }
  } catch {
    // What stays counts against the session, no more.
  }
}
