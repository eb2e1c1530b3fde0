import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { KeyedQueue } from '../../shared/keyed-queue.ts';
import { withCheckpointedMutation } from '../checkpoints/capture.ts';
import { sha256Hex } from '../files/digest.ts';
import { fileDigest } from '../files/file-digest.ts';
import type { FileIdentity } from '../files/file-identity.ts';
import { changedAfterRead, type FileState, readLedger, readLedgerKey } from './read-ledger.ts';
import { writeWorkspaceFile } from './write-workspace-file.ts';

// The last step of every tool that writes a text file. Between the check that the agent knows the file and the write,
// another agent may have written it; that work must not be lost.

/** What the tool was told of the file when it made the new text; null for a file that was not there. */
export type ExpectedFile = FileState | null;

/** The message is the answer for the model. */
export class FileChangedError extends CodedError {
  constructor(message: string) {
    super('file-changed', message);
    this.name = 'FileChangedError';
  }
}

const writes = new KeyedQueue();

interface TextWrite {
  readonly toolName: string;
  /** Without links. */
  readonly path: string;
  readonly content: string;
  readonly expected: ExpectedFile;
  /** For a file that takes the place of another one. */
  readonly newFileMode?: number;
}

export async function writeCheckpointedText({
  toolName,
  path,
  content,
  expected,
  newFileMode,
}: TextWrite): Promise<FileIdentity> {
  return writes.run(await readLedgerKey(path), async () => {
    if (expected === null) await mkdir(dirname(path), { recursive: true });
    return withCheckpointedMutation([{ path, content }], async (written) => {
      await requireExpected(toolName, path, expected);
      const identity = await writeWorkspaceFile(path, content, newFileMode);
      written(path, identity);
      return identity;
    });
  });
}

export async function removeCheckpointedFile(toolName: string, path: string, expected?: FileState): Promise<void> {
  await writes.run(await readLedgerKey(path), () =>
    withCheckpointedMutation([{ path, content: null }], async () => {
      if (expected) await requireExpected(toolName, path, expected);
      await rm(path);
    }),
  );
}

async function requireExpected(toolName: string, path: string, expected: ExpectedFile): Promise<void> {
  const now = await stat(path).catch(() => undefined);
  if (!now && expected === null) return;
  if (!now) throw new FileChangedError(`${toolName} refused to change ${path}: it is no longer there.`);
  if (expected === null) {
    throw new FileChangedError(`${toolName} refused to change ${path}: read it with read_file in this session first.`);
  }
  const { sha256 } = await fileDigest(path);
  if (sha256 !== expected.sha256) {
    throw new FileChangedError(changedAfterRead(toolName, path, expected.mtimeMs, now.mtimeMs));
  }
}

/** The agent knows what it has just written, so it may go on without reading it. */
export async function recordFileWrite(sessionId: string | undefined, path: string, content: string): Promise<void> {
  if (sessionId === undefined) return;
  const { mtimeMs } = await stat(path);
  const bytes = Buffer.from(content);
  readLedger.record(sessionId, await readLedgerKey(path), { mtimeMs, size: bytes.length, sha256: sha256Hex(bytes) });
}

export async function readWholeFile(path: string): Promise<{ bytes: Buffer; sha256: string }> {
  const bytes = await readFile(path);
  return { bytes, sha256: sha256Hex(bytes) };
}
