/*
 * Gives a page everything about what agents may do: modes, rules, sandbox, network grants, trust,
 * the judge, audits, policy and approvals. Plain reads send their arguments as they are. Calls
 * that change something pass their request through one helper, which copies it and adds proof of a
 * user gesture, except for the answer to an approval. That proof is read synchronously, so such a
 * call has to be made in the handler itself and not after an await. Events come back through
 * subscribe, some of them checked or stripped of their payload first.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { PayloadOf } from '../contract/channel-map.ts';
import type {
  ScopedPermissionRule,
  UpstreamProxyPatch,
  UserApprovalRecordEntry,
} from '../contract/types/permissions.ts';
import type { ApprovalResponse } from '../shared/approval.ts';
import { PERMISSIONS } from '../shared/ipc-channels.ts';
import { isRecord } from '../shared/is-record.ts';
import { type JudgeSettings, serializePermissionJudgeSettingsPatch } from '../shared/permission-judge-settings.ts';
import type { Channels } from './channels.ts';
import { ipcUserKeyboardIntent } from './user-intent.ts';

/**
 * Takes the payload type from the channel, so a handler follows the contract without naming the
 * type again.
 */
type Handler<C> = (payload: PayloadOf<C>) => void;

/** The proof is read now, in the click or key handler that calls. It stands last: nothing that a page passes replaces it. */
const proven = <Request extends object>(request: Request) => ({ ...request, intent: ipcUserKeyboardIntent() });

/** What agents may do. Only the person at the keyboard changes it. */
export const permissionSurface = (channels: Channels) => ({
  permission: permissions(channels),
  policy: policies(channels),
  approval: approvals(channels),
  userApproval: userApprovals(channels),
});

const permissions = ({ invoke, subscribe }: Channels) => ({
  getMode: () => invoke(PERMISSIONS.getMode),
  // Sends { mode, intent } as one object. A new call that changes something should be wrapped the
  // same way, or its message carries no proof.
  setMode: (mode: string) => invoke(PERMISSIONS.setMode, proven({ mode })),
  onModeChanged: (handler: (mode: string) => void) =>
    subscribe(PERMISSIONS.modeChanged, (change: unknown) => {
      // The payload is treated as unknown: { mode: 3 } or undefined is dropped, and { mode: 'auto'
      // } reaches the handler as 'auto'.
      if (isRecord(change) && typeof change.mode === 'string') handler(change.mode);
    }),
  // Only says that something changed. The payload is withheld, so the listener has to read again
  // what it shows.
  onConfigChanged: (handler: () => void) => subscribe(PERMISSIONS.configChanged, () => handler()),

  sandboxCapability: () => invoke(PERMISSIONS.sandboxCapability),
  onSandboxCapabilityChanged: (handler: () => void) => subscribe(PERMISSIONS.sandboxCapabilityChanged, () => handler()),
  sandboxWindowsStatus: () => invoke(PERMISSIONS.sandboxWindowsStatus),
  // There is nothing to ask for but the act itself, so the message holds the proof alone.
  sandboxWindowsInstall: () => invoke(PERMISSIONS.sandboxWindowsInstall, proven({})),
  approveExtensionsWithoutIsolation: () => invoke(PERMISSIONS.approveExtensionsWithoutIsolation, proven({})),

  egressDenialsRecent: () => invoke(PERMISSIONS.egressDenialsRecent),
  egressGrantsList: () => invoke(PERMISSIONS.egressGrantsList),
  // The grant's fields are spread into the message beside the proof. A field named intent in the
  // grant is overwritten, and the caller's object is not changed.
  egressGrantRevoke: (grant: object) => invoke(PERMISSIONS.egressGrantRevoke, proven(grant)),
  upstreamProxyGet: () => invoke(PERMISSIONS.upstreamProxyGet),
  // The patch is spread as well, so its fields lie at the top level of the message, unlike the
  // patches of the judge and the policy.
  upstreamProxySet: (patch: UpstreamProxyPatch) => invoke(PERMISSIONS.upstreamProxySet, proven(patch)),

  homeTrustReview: () => invoke(PERMISSIONS.homeTrustReview),
  /** Without keys: everything that the review showed. An empty list is no such thing. */
  homeTrustApprove: (snapshotId: string, keys?: readonly string[] | null) =>
    invoke(PERMISSIONS.homeTrustApprove, proven({ snapshotId, ...(keys && { keys: [...keys] }) })),
  // Takes a single key and needs it, whereas approval can cover a whole snapshot. Both name the
  // snapshot that the review was about.
  homeTrustRemove: (snapshotId: string, key: string) =>
    invoke(PERMISSIONS.homeTrustRemove, proven({ snapshotId, key })),

  listRules: () => invoke(PERMISSIONS.listRules),
  listScopedRules: () => invoke(PERMISSIONS.listScopedRules),
  // The whole scoped rule is the request, while removeRule below names a rule by its pattern and
  // action.
  removeScopedRule: (rule: ScopedPermissionRule) => invoke(PERMISSIONS.removeScopedRule, proven(rule)),
  addRule: (pattern: string, action: string) => invoke(PERMISSIONS.addRule, proven({ pattern, action })),
  removeRule: (pattern: string, action: string) => invoke(PERMISSIONS.removeRule, proven({ pattern, action })),
  hookTrustList: () => invoke(PERMISSIONS.hookTrustList),
  // The raw text is passed on without being parsed here, so the receiver has to make sense of it.
  dirDispatch: (rawArgs: string) => invoke(PERMISSIONS.dirDispatch, proven({ rawArgs })),

  recentlyDeniedList: () => invoke(PERMISSIONS.recentlyDeniedList),
  // Sends just the id of the denied entry, so the page does not repeat what was denied.
  recentlyDeniedRerun: (id: string) => invoke(PERMISSIONS.recentlyDeniedRerun, proven({ id })),
  onRecentlyDeniedChanged: (handler: Handler<typeof PERMISSIONS.recentlyDeniedChanged>) =>
    subscribe(PERMISSIONS.recentlyDeniedChanged, handler),
  // This event and the two after it are typed unknown and not checked here, so a handler must look
  // at the shape itself.
  onUserApprovalHit: (handler: (hit: unknown) => void) => subscribe(PERMISSIONS.userApprovalHit, handler),
  onReviewSuggestion: (handler: (suggestion: unknown) => void) => subscribe(PERMISSIONS.reviewSuggestion, handler),
  onManifestViolation: (handler: (violation: unknown) => void) => subscribe(PERMISSIONS.manifestViolation, handler),

  reviewerDispatch: (rawArgs: string) => invoke(PERMISSIONS.reviewerDispatch, proven({ rawArgs })),
  judgeGet: () => invoke(PERMISSIONS.judgeGet),
  // The patch is serialized first and put under settings, apart from the proof: { timeoutMs: 9 }
  // becomes { settings: { timeoutMs: 9 }, intent }.
  judgeSet: (patch: Partial<JudgeSettings>) =>
    invoke(PERMISSIONS.judgeSet, proven({ settings: serializePermissionJudgeSettingsPatch(patch) })),
  // A read, so it goes without proof. The number is wrapped in an object and its range is not
  // checked here.
  auditShow: (last: number) => invoke(PERMISSIONS.auditShow, { last }),
  auditVerify: () => invoke(PERMISSIONS.auditVerify),
});

const policies = ({ invoke }: Channels) => ({
  get: () => invoke(PERMISSIONS.policyGet),
  // The patch stays nested under its own name, so its fields cannot mix with the proof.
  set: (patch: { requireExplicitApproval?: boolean }) => invoke(PERMISSIONS.policySet, proven({ patch })),
});

const approvals = ({ invoke, subscribe }: Channels) => ({
  onRequest: (handler: Handler<typeof CHANNELS.approval.request>) => subscribe(CHANNELS.approval.request, handler),
  onSettled: (handler: Handler<typeof CHANNELS.approval.settled>) => subscribe(CHANNELS.approval.settled, handler),
  /** The decision proves itself: it repeats what only the shown request holds. */
  respond: (decision: ApprovalResponse) => invoke(PERMISSIONS.approvalRespond, decision),
  listPending: () => invoke(PERMISSIONS.approvalPending),
  // Unlike respond, this call is sent with the proof of a gesture, next to the id of the request
  // it belongs to.
  selectSentence: (requestId: string, input: string) =>
    invoke(PERMISSIONS.approvalSentenceSelect, proven({ requestId, input })),
});

const userApprovals = ({ invoke }: Channels) => ({
  // The entry's own fields form the message, and the proof is added last.
  record: (entry: UserApprovalRecordEntry) => invoke(PERMISSIONS.userApprovalRecord, proven(entry)),
  revokeByKey: (key: string) => invoke(PERMISSIONS.userApprovalRevoke, proven({ key })),
  list: () => invoke(PERMISSIONS.userApprovalList),
  // Uses the same channel as list. The scope argument alone makes the difference, so the two must
  // be kept apart by it.
  listSession: () => invoke(PERMISSIONS.userApprovalList, { scope: 'session' }),
});
