/*
 * Runs a transfer from start to end: it opens the source, settles the real destination, creates it
 * and lets a producer fill it through a sink. Source and created entries are verified again after
 * the producer is done, and only then are the new files made known. All failures, a cancellation
 * included, end in one place that rolls back what was created and returns a result instead of
 * throwing.
 */
import { lstat, realpath, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isPathWithin } from '../../../shared/path-within.ts';
import { terminalFileEvidence } from '../../checkpoints/terminal-evidence.ts';
import type { FileIdentity } from '../../files/file-identity.ts';
import { isMissing } from '../../home/pinned-folder.ts';
import { ensureFileAccess } from '../../shell-analysis/paths/file-admission.ts';
import type { ToolExecutionContext, ToolExecutionResult } from '../../tool-execution/contracts.ts';
import { toolSessionId } from '../../tool-execution/registry/tool-record.ts';
import { assertWriteTarget, pathObjection } from '../path-guard.ts';
import { anchorOf, type Cleanup, OwnedEntries } from './owned-entries.ts';
import { cancelled, TransferError, transferFailure } from './transfer-error.ts';
import { TRANSFER_LIMITS, type TransferLimits } from './transfer-limits.ts';
import { createTransferSink, type TransferSink, type TransferSummary } from './transfer-sink.ts';
import { TransferSource } from './transfer-source.ts';

export interface TransferRequest {
  readonly sourcePath: string;
  /** Must not exist yet; its folder must. */
  readonly destinationPath: string;
  readonly destinationKind: 'file' | 'directory';
  /** Told of each file that was created, when all are. Otherwise terminals are. */
  readonly onCreated?: (path: string, identity: FileIdentity) => void;
}

export interface TransferWork {
  readonly source: TransferSource;
  readonly signal: AbortSignal;
  readonly limits: TransferLimits;
  readonly sink: TransferSink;
  /** Throws once the transfer is to end. */
  readonly check: () => void;
}

export type TransferResult =
  | { readonly ok: true; readonly summary: TransferSummary }
  | ({ readonly ok: false; readonly code: string; readonly message: string } & Cleanup);

/** Judged one by one: a folder may hold what its own name does not tell. */
function admit(path: string, context: ToolExecutionContext, access: 'read' | 'write'): void {
  const objection = pathObjection(path);
  // The option is set on a copy, so reads outside the working directories are blocked here
  // whatever the context says.
  const refused = ensureFileAccess(path, { ...context, blockReadsOutsideWorkingDirectories: true }, access);
  if (objection !== undefined || refused) throw new TransferError('path-denied', objection ?? refused!.output);
  if (access === 'write') assertWriteTarget(path);
}

/**
 * Makes one new file or folder and fills it from the source, whole or not at all. `produce` hands the members to the sink,
 * one at a time.
 */
export async function runOwnedTransfer(
  request: TransferRequest,
  context: ToolExecutionContext,
  produce: (work: TransferWork) => Promise<void>,
  limits: TransferLimits = TRANSFER_LIMITS,
): Promise<TransferResult> {
  const { abortSignal: signal } = context;
  // Called between steps, as an abort does not by itself stop the code that is running.
  const check = () => {
    if (signal.aborted) throw cancelled();
  };
  // Stays undefined until the destination is settled. A failure before that has created nothing
  // and needs no rollback.
  let entries: OwnedEntries | undefined;
  try {
    check();
    const source = await TransferSource.open(request.sourcePath, {
      admit: (path) => admit(path, context, 'read'),
      check,
      chunkBytes: limits.bufferBytes,
    });
    const destination = await newDestination(request.destinationPath, source.path);
    entries = new OwnedEntries({
      destination,
      anchor: await anchorOf(dirname(destination)),
      limits,
      admit: (path) => admit(path, context, 'write'),
    });
    // Opening and resolving took time, so the source is looked at once more before anything is
    // created.
    await source.verify();
    check();

    const { destinationKind: kind, onCreated } = request;
    // Comes before the producer, because entries below need an owned parent. It is not explicit,
    // as no member has named it yet.
    await entries.create('', kind, false);
    // A destination folder counts itself, so an empty folder gives a summary with one directory.
    const directories = kind === 'directory' ? 1 : 0;
    // The sink is given this same object, and its file count is read after the producer ends. A
    // copy would leave that count at 0.
    const summary = { sourcePath: source.path, destinationPath: destination, files: 0, directories, bytesWritten: 0 };
    const sink = serial(createTransferSink({ entries, kind, limits, summary, check }));
    await produce({ source, signal, limits, sink, check });
    check();
    if (kind === 'file' && summary.files !== 1) {
      throw new Error('Transfer producer did not write the destination file');
    }

    // Only now is it settled that the content came from a source that stayed the same and that
    // each entry is still the one created.
    await source.verify();
    for (const entry of entries.all) {
      check();
      await entries.verify(entry);
    }
    const sessionId = toolSessionId(context);
    // Comes after all verification, so a transfer that fails there has announced no file. Without
    // a callback and without a session nobody is told.
    for (const { path, kind: created, identity } of entries.all) {
      if (created !== 'file' || !identity) continue;
      if (onCreated) onCreated(path, identity);
      else if (sessionId) await terminalFileEvidence.recordWrite(sessionId, path, null, identity);
    }
    return { ok: true, summary };
  } catch (error) {
    // Rollback comes before the result is built, as the result says what could not be removed.
    const cleanup = entries ? await entries.rollback() : ({ cleanup: 'not-created' } as const);
    // After an abort the error is often just its consequence, so the result says cancelled
    // whatever was thrown.
    return { ok: false, ...transferFailure(signal.aborted ? cancelled() : error), ...cleanup };
  }
}

/** The real path of what does not exist yet. */
async function newDestination(path: string, source: string): Promise<string> {
  // Refuses both directions: with a source of /w/a, neither /w/a/b nor /w may be the destination.
  const assertApart = (destination: string) => {
    if (!isPathWithin(source, destination) && !isPathWithin(destination, source)) return;
    throw new TransferError('source-destination-overlap', 'Source and destination paths overlap');
  };
  // Runs before the existence check, so that a destination equal to the source is reported as an
  // overlap.
  assertApart(path);
  // lstat also finds a link whose target is missing, which counts as taken. Errors other than a
  // missing path are thrown on.
  const there = await lstat(path).catch((error: unknown) => {
    if (!isMissing(error)) throw error;
  });
  if (there) throw new TransferError('destination-exists', `Destination already exists: ${path}`);
  const parent = dirname(path);
  const real = await realpath(parent).catch(() => undefined);
  if (real === undefined || !(await stat(real)).isDirectory()) {
    const message = `Destination parent must be an existing directory: ${parent}`;
    throw new TransferError('invalid-destination-parent', message);
  }
  // realpath fails on a path that does not exist, so the folder is resolved and the last name is
  // added back.
  const destination = join(real, basename(path));
  // Repeated on the real path, since a link in the parent can lead into the source.
  assertApart(destination);
  return destination;
}

/** A member that begins before the last one is whole would be written into an unproven place. */
function serial(sink: TransferSink): TransferSink {
  let isBusy = false;
  const alone = async (run: () => Promise<void>) => {
    // An overlapping call is rejected, not queued, so a missing await in a producer shows up as an
    // error.
    if (isBusy) throw new Error('Transfer sink operations must be serial');
    isBusy = true;
    await run();
    isBusy = false; // after a failure nothing more is taken
  };
  return {
    directory: (path) => alone(() => sink.directory(path)),
    file: (path, chunks, options) => alone(() => sink.file(path, chunks, options)),
  };
}

/**
 * On success, keys in more replace equal ones of the summary. On failure more is left out, and the
 * output carries the message as error, the code and the facts of the cleanup.
 */
export function transferToolResult(result: TransferResult, more: object = {}): ToolExecutionResult {
  if (result.ok) {
    const metadata = { ...result.summary, ...more };
    return { output: JSON.stringify(metadata), isError: false, metadata };
  }
  const { ok: _ok, message, ...facts } = result;
  return { output: JSON.stringify({ error: message, ...facts }), isError: true };
}
