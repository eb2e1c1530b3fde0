import type { IpcFailure } from '../../../contract/ipc-result.ts';
import type { ApprovalCardRule, UserApprovalRecordEntry } from '../../../contract/types/permissions.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { maskSensitiveData } from '../../../shared/dlp/personal-data.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isShellRuleSaveScope } from '../../../shared/permission-vocabulary.ts';
import type { ApprovalGate } from '../../permissions/approval/approval-gate.ts';
import type { ApprovalSnapshot } from '../../permissions/approval/request-snapshot.ts';
import { decidesConnection, decidesShellCall } from '../../permissions/approval/rule-of-request.ts';
import type { ApprovalAuthority } from '../../permissions/contracts.ts';
import type { PermissionManager } from '../../permissions/permission-manager.ts';
import { normalizeRuleSpecifierInput } from '../../permissions/rules/rule-specifier.ts';
import { RuleSpecifierError } from '../../permissions/rules/rule-specifier-error.ts';

// Saves the rule that a user chose on a card, before the card answers. It must be about the very request of the card, and no
// wider than the host offered.

export interface SavedCardRule {
  readonly ok: true;
  readonly action: 'allow' | 'deny';
  readonly scope: ApprovalCardRule['scope'];
  readonly pattern: string;
  readonly edited: boolean;
  /** It covers more than the request. */
  readonly warning?: 'wildcard-allow' | 'wildcard-allow-sandboxed-only';
}

interface CardRuleNeeds {
  readonly gate: Pick<ApprovalGate, 'beginApprovalRuleSave' | 'completeApprovalRuleSave'>;
  readonly manager: PermissionManager | undefined;
  readonly authority: ApprovalAuthority;
}

const refuse = (error: string, message?: string): IpcFailure => ({
  ok: false,
  error,
  ...(message !== undefined && { message }),
});

export async function saveCardRule(
  snapshot: ApprovalSnapshot,
  entry: UserApprovalRecordEntry,
  needs: CardRuleNeeds,
): Promise<SavedCardRule | IpcFailure> {
  const rule: unknown = entry.rule;
  const fault = faultOf(rule, entry);
  if (fault) return refuse('invalid-rule', fault);
  const wanted = rule as ApprovalCardRule;
  const saved = snapshot.floorSessionGrant ? floorRule(snapshot, wanted) : ruleOfRequest(snapshot, wanted);
  if (!saved.ok) return saved;
  if (entry.verdictAtApproval !== snapshot.verdictAtApproval) return refuse('verdict-mismatch');
  const { manager } = needs;
  if (!manager) return refuse('no-permission-manager');
  if (saved.scope === 'session' && snapshot.sessionId === undefined) {
    return refuse('missing-session', 'This request has no conversation session');
  }
  try {
    await store(snapshot, saved, entry.requestId, { ...needs, manager });
    return saved;
  } catch (error) {
    // What keeps the rules says itself why it could not take one.
    return refuse(error instanceof CodedError ? error.code : 'rule-save-failed', errorMessageOf(error));
  }
}

function faultOf(rule: unknown, { decision, scope }: UserApprovalRecordEntry): string | undefined {
  const isKnown = (key: string) => ['action', 'scope', 'pattern'].includes(key);
  if (!isRecord(rule) || !Object.keys(rule).every(isKnown)) {
    return 'A card rule names only its action, scope and, when edited, its pattern';
  }
  const isAction = rule.action === 'allow' || rule.action === 'deny';
  const isPattern = rule.pattern === undefined || typeof rule.pattern === 'string';
  if (!isAction || !isShellRuleSaveScope(rule.scope) || !isPattern) {
    return 'A card rule needs action allow or deny, scope session, project or always, and an optional pattern string';
  }
  if (rule.action === 'deny' && rule.scope !== 'always') return 'A card saves a deny rule only as Always deny';
  const recorded = rule.scope === 'session' ? 'session' : 'persistent';
  return rule.action === decision && recorded === scope
    ? undefined
    : "The rule's action and scope do not match the recorded decision";
}

/** Without a sandbox every command is asked about; the user may do without it until the conversation ends. */
function floorRule(
  snapshot: ApprovalSnapshot,
  { action, scope, pattern }: ApprovalCardRule,
): SavedCardRule | IpcFailure {
  if (action !== 'allow' || scope !== 'session' || pattern !== undefined) {
    return refuse('one-shot-not-recordable', 'This request can only allow shell commands for this session');
  }
  return { ok: true, action, scope, pattern: snapshot.floorSessionGrant!.code, edited: false };
}

interface RuleContext {
  readonly derived: string | null | undefined;
  /** Why the action or the scope isn't for this request. */
  readonly refusal: IpcFailure | undefined;
  readonly projectCwd: string | undefined;
  readonly warning: NonNullable<SavedCardRule['warning']>;
  covers(pattern: string): boolean;
}

function ruleOfRequest(snapshot: ApprovalSnapshot, rule: ApprovalCardRule): SavedCardRule | IpcFailure {
  const context = shellContext(snapshot, rule) ?? networkContext(snapshot, rule);
  if (!context) return refuse('invalid-rule', 'This request has no rule a card can save');
  if (context.refusal) return context.refusal;
  const { action, scope, pattern: own } = rule;
  const pattern = own === undefined ? context.derived : normalizeRuleSpecifierInput(own);
  if (!pattern) return refuse('rule-required', 'This request has no derived rule; edit one to save');
  try {
    if (!context.covers(pattern)) {
      return refuse('rule-does-not-match', `${pattern} does not ${action} this request`);
    }
  } catch (error) {
    if (error instanceof RuleSpecifierError) return refuse('invalid-rule', error.message);
    throw error;
  }
  if (scope === 'project' && context.projectCwd === undefined) {
    return refuse('scope-not-offered', 'This request has no project');
  }
  const isBroad = action === 'allow' && pattern.includes('*');
  return {
    ok: true,
    action,
    scope,
    pattern,
    edited: own !== undefined,
    ...(isBroad && { warning: context.warning }),
  };
}

const NO_SUCH_SCOPE = 'This request cannot create an allow rule at that scope';

function shellContext(snapshot: ApprovalSnapshot, { action, scope }: ApprovalCardRule): RuleContext | undefined {
  const { shellRule, shellCall } = snapshot;
  if (!shellRule || !shellCall) return undefined;
  const { exactRule, denyRule, denyAllowed, sessionAllowed, persistentAllowed, projectCwd } = shellRule;
  const isOffered = scope === 'session' ? sessionAllowed : persistentAllowed;
  const refusal =
    action === 'deny'
      ? denyAllowed
        ? undefined
        : refuse('one-shot-not-recordable', 'This request cannot create a deny rule')
      : isOffered
        ? undefined
        : refuse('one-shot-not-recordable', NO_SUCH_SCOPE);
  return {
    derived: action === 'deny' ? denyRule : exactRule,
    refusal,
    projectCwd,
    warning: 'wildcard-allow',
    covers: (pattern) => decidesShellCall(shellCall, pattern, action),
  };
}

function networkContext({ egress }: ApprovalSnapshot, { action, scope }: ApprovalCardRule): RuleContext | undefined {
  if (!egress) return undefined;
  const { rule, scopes, terminalTabId, projectCwd } = egress;
  const refusal =
    terminalTabId !== undefined
      ? refuse(
          'scope-not-offered',
          "A terminal tab's connections are decided by its grants; host rules apply to shell calls",
        )
      : action === 'allow' && !scopes.includes(scope)
        ? refuse('scope-not-offered', NO_SUCH_SCOPE)
        : undefined;
  return {
    derived: rule,
    refusal,
    projectCwd,
    warning: 'wildcard-allow-sandboxed-only',
    covers: (pattern) => maskSensitiveData(pattern).masked === pattern && decidesConnection(egress, pattern, action),
  };
}

/** Nothing is saved for a question that has ended, or under another consent than the one that the user saw. */
async function store(
  snapshot: ApprovalSnapshot,
  { action, scope, pattern }: SavedCardRule,
  requestId: string,
  { gate, manager, authority }: CardRuleNeeds & { manager: PermissionManager },
): Promise<void> {
  const consent = () => manager.getPolicyEpoch().split(':')[2];
  const before = consent();
  manager.refreshShellSessionConsent();
  if (snapshot.shellRule && consent() !== before) throw new Error('Shell consent changed during approval');
  if (!authority.isCurrent()) throw new Error('This request has ended');
  const { sessionId, floorSessionGrant, shellRule, egress } = snapshot;
  const token = gate.beginApprovalRuleSave(requestId, manager.getPolicyEpoch());
  if (floorSessionGrant) {
    const reason = 'The user does without the missing sandbox.';
    manager.addFloorSessionGrant(sessionId!, { ...floorSessionGrant, reason });
  } else if (scope === 'session') manager.addSessionRule(sessionId!, pattern);
  else {
    const projectCwd = shellRule?.projectCwd ?? egress?.projectCwd;
    const place =
      scope === 'project' ? ({ kind: 'project', projectCwd: projectCwd! } as const) : { kind: 'user' as const };
    await manager.addRulePersist({ pattern, action }, place, authority);
  }
  gate.completeApprovalRuleSave(token, manager.getPolicyEpoch(), scope);
}
