/*
 * Runs the hooks of one event in order and folds their results into a single decision. Each hook
 * passes through the same gates: its files must still be what was accepted, the authorizer must
 * allow the command, and the run must not be cancelled; then its process starts and gets the event
 * as JSON. A gate that says no, or an error thrown on the way, becomes a denial in the results
 * instead of an exception.
 */
import { basename } from 'node:path';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { sha256Hex } from '../../files/digest.ts';
import type { HookChainResult, HookFailure, HookRunResult } from '../contracts.ts';
import { isStillAccepted } from './hook-command.ts';
import { type HookEventRecord, hookPayload, isBlockingEvent } from './hook-events.ts';
import { type HookLaunch, startHookProcess } from './hook-process.ts';
import { type HeldHook, runScriptHook } from './run-hook.ts';
import { commandTextOf, launchOf, type ScriptHookEntry } from './script-hook-entry.ts';

export interface HookCommand {
  readonly hookId: string;
  /** One line, quoted as a shell reads it. */
  readonly command: string;
  readonly folder: string;
  readonly trustOrigin: string;
}

export type HookCommandAuthorizer = (
  command: HookCommand,
) => Promise<{ readonly decision: 'allow' | 'deny'; readonly reason: string }>;

export interface HookChainOptions {
  readonly authorizeCommand: HookCommandAuthorizer;
  readonly abortSignal?: AbortSignal | undefined;
  /** Where the agent works, as the scripts are told. */
  readonly cwd?: string | undefined;
  readonly start?: ((launch: HookLaunch) => HeldHook) | undefined;
  /** Of a file that is no longer what was accepted. */
  readonly onChangedFile?: ((path: string) => void) | undefined;
}

/**
 * Spread with the results so far when a chain is cancelled; its reason also serves a single hook.
 */
export const CANCELLED: HookChainResult = { decision: 'deny', reason: 'Hook execution cancelled', results: [] };

/** One after another. The first no ends the chain where it refuses something; those who only watch all get to see it. */
export async function runHookChain(
  hooks: readonly ScriptHookEntry[],
  record: HookEventRecord,
  options: HookChainOptions,
): Promise<HookChainResult> {
  const results: HookRunResult[] = [];
  for (const hook of hooks) {
    // Checked before each hook, so results of those that already ran are kept.
    if (options.abortSignal?.aborted) return { ...CANCELLED, results };
    const result = await runOne(hook, record, options);
    results.push(result);
    // If the first of three hooks denies, a 'pre' event ends with one result, while a 'post' event
    // ends with three and still reports that first denial.
    if (result.decision === 'deny' && isBlockingEvent(record.hookType)) break;
  }
  // The first denial decides, otherwise the last result. There must be at least one, so the list
  // of hooks may not be empty.
  const { decision, reason } = results.find((result) => result.decision === 'deny') ?? results.at(-1)!;
  return { decision, reason, results };
}

async function runOne(
  hook: ScriptHookEntry,
  record: HookEventRecord,
  { authorizeCommand, abortSignal, cwd = hook.folder, start = startHookProcess, onChangedFile }: HookChainOptions,
): Promise<HookRunResult> {
  const command = commandTextOf(hook);
  const identity = { hookPath: hook.id, commandIdentity: sha256Hex(command), source: hook.source };
  const startedAt = performance.now();
  // For a hook that gives no result of its own. The duration includes the wait for authorization,
  // and `failure` is left out where the refusal is a decision and not a breakdown.
  const refuse = (reason: string, failure?: HookFailure): HookRunResult => {
    const durationMs = Math.round(performance.now() - startedAt);
    return { ...identity, decision: 'deny', reason, durationMs, timedOut: false, ...(failure && { failure }) };
  };
  try {
    for (const file of hook.files) {
      // Asked anew at every run, because a script can change after it was accepted. The first file
      // that differs ends the check, so later ones are not reported.
      if (await isStillAccepted(file)) continue;
      onChangedFile?.(file.path);
      return refuse(t('be_scriptHookRunner.changedSinceAccepted', { name: basename(file.path) }), 'spawn-error');
    }
    const { folder, id: hookId } = hook;
    const permission = await authorizeCommand({ hookId, command, folder, trustOrigin: record.trustOrigin });
    if (permission.decision === 'deny') return refuse(permission.reason);
    // Authorizing may take a while, and the run can be cancelled in the meantime.
    if (abortSignal?.aborted) return refuse(CANCELLED.reason);
    // Built before the process starts: if the record lacks what its event requires, this throws
    // and nothing has been launched.
    const payload = JSON.stringify(hookPayload(record, cwd));
    const { timeoutMs } = hook;
    const run = { hook: identity, type: record.hookType, timeoutMs, abortSignal };
    // The await keeps a rejection inside this try; a bare return would let it escape the catch.
    return await runScriptHook(start(launchOf(hook, record)), payload, run);
  } catch (error) {
    return refuse(t('be_scriptHookRunner.notStarted', { reason: errorMessageOf(error) }), 'spawn-error');
  }
}
