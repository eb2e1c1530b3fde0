/*
 * Works through the stored folders in two passes: it first finishes removals that an earlier run
 * left noted, then probes the listed folders and removes those that are missing or no longer
 * directories. Both passes end in the same completion step and gather their findings in the arrays
 * of one Reconciliation, which become the result. Probing happens without a lock, so a removal
 * takes the folder's lock and reads the settings and the disk again before it changes anything. A
 * folder whose cleanup fails is reported as pending, not as removed.
 */
import { homedir } from 'node:os';
import { projectRootEquals } from '../../shared/project-names.ts';
import type { AuditLoggerPort } from '../conversation/service-ports.ts';
import {
  isSameStoredDirectory,
  readPermissionSettings,
  type WorkspaceRootRemovalIntent,
} from '../permissions/settings/permission-settings.ts';
import { beginWorkspaceRootRemoval } from '../permissions/settings/workspace-removal.ts';
import {
  probeWorkspaceRoot,
  probeWorkspaceRoots,
  type GoneRoot,
  type RetainedRoot as RetainedProbe,
  type RootProbe,
  type StatPath,
} from './probe-roots.ts';
import {
  codeOf,
  completeWorkspaceRootRemoval,
  type RemovalContext,
  type RemovalOptions,
  type RemovalOutcome,
} from './root-removal.ts';
import { withWorkspaceRootLock } from './workspace-root-lock.ts';

// Folders that the user opened for the agent and deleted since are taken off the list, so that nobody who makes a new
// folder of that name finds it open. Whatever cannot be looked at with certainty stays.

const PROBE_MS = 2_000;
const PROBES = 4;
/** Node runs its file work in four threads; a few must stay free for everybody else. */
const MAX_PROBES = 8;

export interface ReconcileOptions extends RemovalOptions {
  /** Who asks, as the notes and the audit log name it. */
  source: string;
  auditLogger: AuditLoggerPort;
  /**
   * Called after a removal is complete and still under the folder's lock. An error from it is
   * audited but undoes nothing.
   */
  onRemoved?(removed: RemovedRoot, context: RemovalContext): unknown;
  statFn?: StatPath;
  timeoutMs?: number;
  concurrency?: number;
}

interface RemovedRoot {
  storedPath: string;
  runtimePath: string;
  reason: 'missing' | 'not-directory';
  prunedGrants: number;
}

interface RetainedRoot {
  storedPath: string;
  runtimePath?: string;
  reason: 'directory' | 'invalid-path' | 'unprobed' | 'timeout' | 'transient-error' | 'persist-error';
  code?: string;
}

/**
 * A removal that has begun and whose cleanup failed: the folder is off the list, and its note
 * waits for another run.
 */
interface PendingRoot {
  operationId: string;
  storedPath: string;
  runtimePath: string;
  code: string;
  prunedGrants: number;
}

export interface WorkspaceRootReconciliation {
  removed: RemovedRoot[];
  retained: RetainedRoot[];
  pending?: PendingRoot[];
  /**
   * Holds the folders whose cleanup was attempted, including those that ended as pending. Like
   * pending, it is absent when empty.
   */
  inactiveRoots?: string[];
}

/**
 * The type guard lets the compiler hand the probe to #remove on one side and to #retain on the
 * other.
 */
const isGone = (probe: RootProbe): probe is GoneRoot => probe.kind === 'missing' || probe.kind === 'not-directory';

/**
 * Codes for probes that bring none of their own; a code in the probe goes first.
 */
const RETAINED_CODES: Partial<Record<RootProbe['kind'], string>> = {
  'invalid-path': 'INVALID_PATH',
  unprobed: 'STAT_UNPROBED_AFTER_TIMEOUT',
  timeout: 'STAT_TIMEOUT',
};

export async function reconcileWorkspaceRootsAtBoot(options: ReconcileOptions): Promise<WorkspaceRootReconciliation> {
  const run = new Reconciliation(options);
  // The old notes are finished before the list is probed, so the second pass starts from settings
  // in which they are already settled where possible.
  await run.finishPending();
  await run.removeGone();
  return run.result();
}

class Reconciliation {
  readonly #options: ReconcileOptions;
  readonly #timeoutMs: number;
  readonly #removed: RemovedRoot[] = [];
  readonly #retained: RetainedRoot[] = [];
  readonly #pending: PendingRoot[] = [];
  readonly #inactiveRoots: string[] = [];

  constructor(options: ReconcileOptions) {
    this.#options = options;
    // Fractions are cut off and the limit is at least 1 ms: 0 becomes 1, and 2.9 becomes 2.
    this.#timeoutMs = Math.max(1, Math.trunc(options.timeoutMs ?? PROBE_MS));
  }

  result(): WorkspaceRootReconciliation {
    return {
      removed: this.#removed,
      retained: this.#retained,
      ...(this.#pending.length > 0 && { pending: this.#pending }),
      ...(this.#inactiveRoots.length > 0 && { inactiveRoots: this.#inactiveRoots }),
    };
  }

  /** The windows answer already: the user may be opening the same folder again. */
  async finishPending(): Promise<void> {
    for (const { operationId, runtimePath } of this.#permissions().pendingWorkspaceRootRemovals) {
      await withWorkspaceRootLock(runtimePath, async () => {
        // The outer list was read before the lock was held. Whoever held it may have finished this
        // removal meanwhile, so the note is looked up again by its operation.
        const intent = this.#permissions().pendingWorkspaceRootRemovals.find((one) => one.operationId === operationId);
        if (!intent) return;
        const outcome = await this.#complete(intent);
        // The completion step has already recorded and audited the failure.
        if (!outcome.completed) return;
        const { prunedGrants } = outcome;
        this.#audit('info', runtimePath, { operationId, outcome: 'cleanup-complete', prunedGrants });
      });
    }
  }

  async removeGone(): Promise<void> {
    const roots = this.#permissions().additionalDirectories;
    if (roots.length === 0) return;
    // Keeps the number between 1 and MAX_PROBES: 0 becomes 1, 2.7 becomes 2, and 20 becomes 8.
    const concurrency = Math.min(MAX_PROBES, Math.max(1, Math.trunc(this.#options.concurrency ?? PROBES)));
    // The probes run side by side, but their results are handled one after another, so the
    // removals do not overlap within this run.
    for (const probe of await probeWorkspaceRoots(roots, this.#options.statFn, this.#timeoutMs, concurrency)) {
      if (isGone(probe)) await withWorkspaceRootLock(probe.runtimePath, () => this.#remove(probe));
      else this.#retain(probe);
    }
  }

  /** The user may have changed the list, or brought the folder back, since it was looked at. */
  async #remove(first: GoneRoot): Promise<void> {
    const { source, settingsPath, statFn } = this.#options;
    const { runtimePath } = first;
    // Takes the entry as it is written now, since its spelling may differ from the path that was
    // probed. If it is no longer listed, there is nothing to remove.
    const storedPath = this.#permissions().additionalDirectories.find((entry) =>
      isSameStoredDirectory(entry, runtimePath),
    );
    if (storedPath === undefined) return;
    const probe = await probeWorkspaceRoot(storedPath, statFn, this.#timeoutMs);
    // The second look decides. Anything but a folder that is gone is retained with the reason
    // found now, for instance 'timeout' after a first 'missing'.
    if (!isGone(probe)) return this.#retain(probe);

    let begun;
    try {
      // The removal is noted in the settings before any cleanup, so that a process that ends
      // halfway leaves a note for finishPending. When the note cannot be written, no cleanup
      // starts and the folder is reported as 'persist-error'.
      begun = await beginWorkspaceRootRemoval(storedPath, source, settingsPath);
    } catch (error) {
      const code = codeOf(error);
      this.#retained.push({ storedPath, runtimePath, reason: 'persist-error', code });
      this.#audit('warn', runtimePath, { outcome: 'retained', reason: 'intent-persist-failed', code });
      return;
    }
    if (!begun) return;
    const { completed, context, prunedGrants } = await this.#complete(begun.intent, probe.kind);
    if (!completed) return;
    // The reason is that of the second probe, so a folder first seen as missing and then replaced
    // by a file is reported as 'not-directory'.
    const removed = { storedPath, runtimePath, reason: probe.kind, prunedGrants };
    this.#removed.push(removed);
    this.#audit('info', runtimePath, { outcome: 'removed', reason: probe.kind, prunedGrants });
    try {
      await this.#options.onRemoved?.(removed, context);
    } catch (error) {
      this.#audit('warn', runtimePath, { outcome: 'lifecycle-finalize-failed', code: codeOf(error) });
    }
  }

  async #complete(intent: WorkspaceRootRemovalIntent, reason?: GoneRoot['kind']): Promise<RemovalOutcome> {
    const { operationId, storedPath, runtimePath } = intent;
    // Noted before the cleanup, so that the folder is reported even when the cleanup fails. Both
    // passes may meet the same folder, hence the test for one that is already there.
    if (!this.#inactiveRoots.some((root) => projectRootEquals(root, runtimePath)))
      this.#inactiveRoots.push(runtimePath);
    const outcome = await completeWorkspaceRootRemoval(intent, this.#options);
    if (!outcome.completed) {
      const { prunedGrants, code = 'UNKNOWN' } = outcome;
      this.#pending.push({ operationId, storedPath, runtimePath, code, prunedGrants });
      // A reason exists only for folders found gone in this run; an old note that is tried again
      // has none.
      this.#audit('warn', runtimePath, { operationId, outcome: 'cleanup-pending', ...(reason && { reason }), code });
    }
    return outcome;
  }

  #retain(probe: RetainedProbe): void {
    const { storedPath, runtimePath, kind: reason } = probe;
    const code = probe.code ?? RETAINED_CODES[reason];
    this.#retained.push({
      storedPath,
      ...(runtimePath !== undefined && { runtimePath }),
      reason,
      ...(code !== undefined && { code }),
    });
    // A folder that is still there is the normal case and leaves no trace in the audit log. A path
    // that could not be resolved is named as it was stored.
    if (reason !== 'directory') this.#audit('warn', runtimePath ?? storedPath, { outcome: 'retained', reason, code });
  }

  #permissions() {
    // Reads the settings anew at each call, so code under a lock must call this again instead of
    // keeping an earlier answer.
    return readPermissionSettings(this.#options.settingsPath).permissions;
  }

  #audit(type: 'info' | 'warn', path: string, fields: Record<string, unknown>): void {
    const { auditLogger, source } = this.#options;
    const input = JSON.stringify({ path: withoutHome(path), ...fields });
    auditLogger.log({ timestamp: new Date().toISOString(), sessionId: source, type, input });
  }
}

function withoutHome(path: string): string {
  const home = homedir();
  // The separator keeps neighbours apart: with the home /home/u, the path /home/u/x becomes ~/x
  // while /home/u2 stays as it is. Without the test of the length, an empty home would match any
  // path that starts with a slash.
  return home.length > 1 && (path === home || path.startsWith(`${home}/`) || path.startsWith(`${home}\\`))
    ? `~${path.slice(home.length)}`
    : path;
}
