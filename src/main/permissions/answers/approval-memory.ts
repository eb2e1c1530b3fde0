/*
 * Stores, finds, lists and revokes remembered answers. Those for a conversation live in
 * sessionApprovals and end with the process; project and global ones go through the approvals
 * file, which is read anew for a lookup. Recording and looking up both build their keys with
 * callKey and storedKey, so an answer is found again just when call, scope and place lead to the
 * same key. The revoked set lies over the file and hides what it names, and generation counts the
 * changes made through this module.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { isRiskLevel, type RiskLevel } from '../../../shared/risk-verdict.ts';
import { isSafeSessionId } from '../../sessions/session-folders.ts';
import {
  type ApprovalPlace,
  type ApprovalScope,
  argsIdentityOf,
  callKey,
  narrowerCallKeys,
  type RememberedCall,
  storedKey,
} from './approval-keys.ts';
import { readApprovalsFile, StaleApprovalError, updateApprovalsFile } from './approvals-file.ts';
import type { ApprovalAuthority } from '../contracts.ts';
import { type FolderIdentity, folderIdentityOf } from '../folder-identity.ts';
import { endsWith, forgetSessionFamily, isSessionGrantSuspended } from '../session-families.ts';
import {
  toUserApprovalListEntry,
  type UserApprovalListEntry,
  type UserApprovalRecord,
} from './user-approval-record.ts';

// What the user answered with "remember": for the conversation, for the project, or everywhere. Of two answers about one
// call the denial holds.

export interface UserApprovalOptions {
  readonly scope: ApprovalScope;
  /**
   * Taken as "allow" when absent, here and in records read from the file.
   */
  readonly decision?: 'allow' | 'deny';
  readonly approvedAt?: string;
  readonly verdictAtApproval: RiskLevel;
  /**
   * The default "low" in assertSound serves the check alone; an absent ceiling stays absent in the
   * record.
   */
  readonly riskCeilingAtApproval?: RiskLevel;
  readonly nlJustification?: string | null;
  /** The folder as it was when the user was asked. */
  readonly workingDirectoryIdentity?: FolderIdentity;
  /**
   * Merely noted in the record. The key of a project answer comes from workingDirectoryIdentity.
   */
  readonly projectCwd?: string;
  /**
   * Required for the session scope and refused for the other two, even as an empty string.
   */
  readonly sessionId?: string;
}

const sessionApprovals = new Map<string, UserApprovalRecord>();
/** Also those whose revocation could not be written down. */
const revoked = new Set<string>();
/**
 * Counts within this process; a change that another process makes to the file does not move it.
 */
let generation = 0;

/** Changes with every answer that is stored or revoked. */
export const approvalsGeneration = (): string => String(generation);

export async function recordUserApproval(
  call: RememberedCall,
  options: UserApprovalOptions,
  authority?: ApprovalAuthority,
): Promise<void> {
  assertSound(options);
  const { scope, decision = 'allow', sessionId } = options;
  const place = { folder: options.workingDirectoryIdentity, sessionId };
  const keyFor = (answer: 'allow' | 'deny') => storedKey(callKey(call), answer, scope, place);
  const key = keyFor(decision);
  // Reached by the project scope without a folder: a global key needs no place, and assertSound
  // has already demanded the session id.
  if (!key) throw invalid('A project approval requires its working directory');
  // Present whenever key is, because the decision changes what goes into a key but not whether
  // there is one.
  const opposite = keyFor(decision === 'allow' ? 'deny' : 'allow')!; // the newer answer takes its place
  const record = recordOf(call, options);
  if (scope === 'session') {
    // updateApprovalsFile asks the authority when it commits; this branch writes no file and has
    // to ask by itself. Nothing is awaited between the question and the set, so the answer can't
    // go stale in between.
    if (authority && !authority.isCurrent()) throw new StaleApprovalError();
    sessionApprovals.delete(opposite);
    sessionApprovals.set(key, record);
  } else {
    await updateApprovalsFile((approvals) => {
      // The delete must come first. A global key does not contain the decision, so opposite and
      // key are the same there, and the other order would remove the new record.
      delete approvals[opposite];
      approvals[key] = record;
    }, authority);
  }
  // The same key may have been revoked earlier in this process and would go on hiding the new
  // answer. This waits for the write: if that fails, the revocation stands.
  revoked.delete(key);
  generation += 1;
}

function assertSound(options: UserApprovalOptions): void {
  const { scope, verdictAtApproval, riskCeilingAtApproval = 'low', projectCwd, sessionId } = options;
  if (!isRiskLevel(verdictAtApproval) || !isRiskLevel(riskCeilingAtApproval)) {
    throw invalid('Invalid approval risk provenance');
  }
  if (scope === 'global' && projectCwd !== undefined) throw invalid('A global approval names no project');
  if (scope !== 'session' && sessionId !== undefined) throw invalid('Conversation identity requires session scope');
  if (scope !== 'session') return;
  if (!sessionId) throw invalid('A session approval requires its conversation session');
  if (!isSafeSessionId(sessionId)) throw invalid('Invalid conversation session id');
}

const invalid = (message: string) => new CodedError('invalid-approval', message);

function recordOf(call: RememberedCall, options: UserApprovalOptions): UserApprovalRecord {
  const { toolName, source, trustOrigin, identity, args } = call;
  const { sessionId, projectCwd, riskCeilingAtApproval } = options;
  // An answer by arguments has them in its key already. One by target does not, so their digest is
  // kept for isForTheseArguments.
  const isByTarget = identity?.memoryKey !== undefined;
  return {
    ...(sessionId !== undefined && { sessionId }),
    ...(projectCwd !== undefined && { projectCwd }),
    decision: options.decision ?? 'allow',
    approvedAt: options.approvedAt ?? new Date().toISOString(),
    scope: options.scope,
    verdictAtApproval: options.verdictAtApproval,
    ...(riskCeilingAtApproval && { riskCeilingAtApproval }),
    nlJustification: options.nlJustification ?? null,
    revokedAt: null,
    toolName,
    source,
    ...(trustOrigin !== undefined && { trustOrigin }),
    ...(identity?.key !== undefined && { approvalCacheKey: identity.key }),
    rememberBy: isByTarget ? 'key' : 'args',
    ...(isByTarget && { argsIdentity: argsIdentityOf(args) }),
  };
}

export interface ApprovalLocation {
  readonly cwd?: string | undefined;
  readonly sessionId?: string | undefined;
}

/** Throws when the stored answers can't be read. */
export function lookupUserApproval(call: RememberedCall, location: ApprovalLocation): UserApprovalRecord | undefined {
  // Denials are sought first, under the narrower names as well and in every scope. An allowance is
  // sought under the call's own name alone, so one given for exact arguments does not serve a call
  // that is remembered by target.
  const found = finderIn(placeOf(location));
  const own = callKey(call);
  const denial = denialAmong(found, [...narrowerCallKeys(call), own]);
  if (denial) return denial;
  const { sessionId } = location;
  const scopes: ApprovalScope[] = ['session', 'project', 'global'];
  // Drops "session", which is why it must stay first in scopes. Denials of the conversation hold
  // even while its allowances are suspended, as they were looked up above.
  const usable = sessionId && isSessionGrantSuspended(sessionId) ? scopes.slice(1) : scopes;
  return first(usable.map((scope) => found(own, 'allow', scope)));
}

/** What the user forbade holds in every mode, so it is asked for before anything is decided. */
export const lookupUserDenial = (call: RememberedCall, location: ApprovalLocation): UserApprovalRecord | undefined =>
  denialAmong(finderIn(placeOf(location)), [...narrowerCallKeys(call), callKey(call)]);

/**
 * The folder is identified at the time of the lookup. Without cwd no project answer can match, and
 * neither can a conversation answer that was recorded with a folder, since the folder is part of
 * that key too.
 */
const placeOf = ({ cwd, sessionId }: ApprovalLocation): ApprovalPlace => ({
  folder: cwd === undefined ? undefined : folderIdentityOf(cwd),
  sessionId,
});

type Find = (call: string, decision: 'allow' | 'deny', scope: ApprovalScope) => UserApprovalRecord | undefined;

function finderIn(place: ApprovalPlace): Find {
  // Read once for each finder, so all the scopes and names tried for a call see the same state of
  // the file.
  const { approvals } = readApprovalsFile();
  return (call, decision, scope) => {
    const key = storedKey(call, decision, scope, place);
    if (key === undefined || revoked.has(key)) return undefined;
    const record = scope === 'session' ? sessionApprovals.get(key) : approvals[key];
    // The decision has to be compared because a global allowance and a global denial share one
    // key: without this, a denial would be returned to a search for an allowance.
    const isHeld = record && !record.revokedAt && record.scope === scope && (record.decision ?? 'allow') === decision;
    return isHeld ? record : undefined;
  };
}

/**
 * Goes through the names in the given order and the scopes within each, so with several denials
 * the narrowest name is the one reported.
 */
const denialAmong = (find: Find, calls: readonly string[]) =>
  first(calls.flatMap((call) => (['session', 'project', 'global'] as const).map((scope) => find(call, 'deny', scope))));

const first = <T>(found: readonly (T | undefined)[]): T | undefined => found.find((record) => record !== undefined);

/** An answer about a target covers other arguments too, but those were never looked at. */
export const isForTheseArguments = ({ rememberBy, argsIdentity }: UserApprovalRecord, args: unknown): boolean =>
  rememberBy === 'args' || argsIdentity === argsIdentityOf(args);

/** At once, whatever becomes of the file. */
export async function revokeUserApproval(key: string): Promise<void> {
  const isOfSession = sessionApprovals.delete(key);
  // hasOwn keeps inherited names such as "toString" from passing for stored approvals.
  if (!isOfSession && !Object.hasOwn(readApprovalsFile().approvals, key)) {
    throw new CodedError('invalid-key', 'There is no such approval');
  }
  generation += 1;
  if (isOfSession) return;
  // Marked before the write, so the answer stops counting in this process even if the file can't
  // be changed; the caller still gets the error.
  revoked.add(key);
  await updateApprovalsFile((approvals) => {
    // The file is read again under its lock, and the record may be gone by then.
    if (approvals[key]) approvals[key].revokedAt = new Date().toISOString();
  });
}

/**
 * Each entry is made with its key, which is what revokeUserApproval takes. Revoked records stay in
 * the file but are left out here.
 */
export function listUserApprovals(scope: 'session' | 'stored'): UserApprovalListEntry[] {
  const records = scope === 'session' ? [...sessionApprovals] : Object.entries(readApprovalsFile().approvals);
  return records
    .filter(([key, { revokedAt }]) => !revokedAt && !revoked.has(key))
    .map(([key, record]) => toUserApprovalListEntry(key, record));
}

/** The last that is done for a conversation that has ended: who belonged to it is forgotten too. */
export function forgetSessionApprovals(sessionId: string): void {
  // Must run before forgetSessionFamily, since the family is what ties child conversations to this
  // one; with it gone, their answers would remain.
  const isEnded = endsWith(sessionId);
  for (const [key, record] of sessionApprovals) {
    if (record.sessionId !== undefined && isEnded(record.sessionId)) sessionApprovals.delete(key);
  }
  forgetSessionFamily(sessionId);
}
