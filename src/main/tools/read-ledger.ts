import { posix } from 'node:path';
import { canonicalPathOf } from '../tool-execution/decision/canonical-path.ts';
import type { ToolExecutionContext } from '../tool-execution/contracts.ts';
import { toolSessionId } from '../tool-execution/registry/tool-record.ts';
import { pathKey } from '../workspace/canonical-path.ts';
import { failed, type Fallible } from './file-tool.ts';

// Nobody changes a file that the agent has not seen as it is. For each conversation this remembers what was read, and
// with which content.

export interface FileReadRecord {
  readonly mtimeMs: number;
  readonly size: number;
  /** Null when the file was read where its bytes cannot be had. */
  readonly sha256: string | null;
}

class ReadLedger {
  readonly #sessions = new Map<string, Map<string, FileReadRecord>>();

  record(sessionId: string, key: string, record: FileReadRecord): void {
    const files = this.#sessions.get(sessionId) ?? new Map<string, FileReadRecord>();
    files.set(key, record);
    this.#sessions.set(sessionId, files);
  }

  lookUp(sessionId: string, key: string): FileReadRecord | undefined {
    return this.#sessions.get(sessionId)?.get(key);
  }

  forget(sessionId: string, key: string): void {
    this.#sessions.get(sessionId)?.delete(key);
  }

  forgetSession(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }
}

export const readLedger = new ReadLedger();

export const forgetReadFiles = (sessionId: string): void => readLedger.forgetSession(sessionId);

/** Of a path on this host. An editor that saves a file under a new identity still saves the same file. */
export const readLedgerKey = async (path: string): Promise<string> => pathKey(canonicalPathOf(path));

/** Of a path in the agent's container. */
export const brokeredReadLedgerKey = (guestPath: string): string => `workload:${posix.normalize(guestPath)}`;

/** The same for those who verify a file that a message points to. */
export const fileReadEvidence = {
  async get(sessionId: string, path: string): Promise<FileReadRecord | undefined> {
    return readLedger.lookUp(sessionId, await readLedgerKey(path));
  },
  async clear(sessionId: string, path: string): Promise<void> {
    readLedger.forget(sessionId, await readLedgerKey(path));
  },
};

export interface FileState {
  readonly sha256: string;
  readonly mtimeMs: number;
}

export const changedAfterRead = (toolName: string, path: string, readAt: number, now: number): string =>
  `${toolName} refused to change ${path}: the file changed after it was read ` +
  `(read at modification time ${new Date(readAt).toISOString()}, now ${new Date(now).toISOString()}). ` +
  'Read it again with read_file before changing it.';

export async function requireFreshRead(
  toolName: string,
  path: string,
  context: ToolExecutionContext,
  current: FileState,
): Promise<Fallible<{ sessionId: string; key: string }>> {
  const sessionId = toolSessionId(context);
  const refuse = (reason: string) => failed(`${toolName} refused to change ${path}: ${reason}`);
  if (sessionId === undefined) {
    return refuse('changing an existing file requires a session that records read_file calls.');
  }
  const key = await readLedgerKey(path);
  const record = readLedger.lookUp(sessionId, key);
  if (!record) return refuse('read it with read_file in this session first.');
  if (record.sha256 !== current.sha256) {
    return failed(changedAfterRead(toolName, path, record.mtimeMs, current.mtimeMs));
  }
  return { ok: true, value: { sessionId, key } };
}

/** In a container only the read itself can be asked for. */
export function requireBrokeredRead(
  toolName: string,
  guestPath: string,
  context: ToolExecutionContext,
): ReturnType<typeof failed>['error'] | undefined {
  const sessionId = toolSessionId(context);
  const isRead =
    sessionId !== undefined && readLedger.lookUp(sessionId, brokeredReadLedgerKey(guestPath)) !== undefined;
  return isRead
    ? undefined
    : failed(`${toolName} refused to change ${guestPath}: read it with read_file in this session first.`).error;
}
