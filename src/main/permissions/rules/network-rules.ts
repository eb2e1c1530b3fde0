/*
 * Finds the rule that governs a connection and joins it with the manager's general permission
 * decision. User, project and session rules are gathered and the strictest match is picked; a
 * check on network class and scope may then discard an allow. The permission check normalises the
 * host before this lookup, evaluates the request in each case, and recomputes the result when a
 * rule counts. Unreadable project rules and invalid destinations become admission denials on that
 * same path.
 */
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import type {
  CodedReason,
  PermissionContext,
  PermissionDecision,
  ProjectRulesState,
  StoredPermissionRule,
} from '../contracts.ts';
import type { PermissionManager } from '../permission-manager.ts';
import { canonicalHost } from './canonical-host.ts';
import { isPort, matchesWebFetchHost } from './host-pattern.ts';
import { RulesFileError } from './rules-file-error.ts';
import { enforcedRules } from './tool-rules.ts';

// Whether a command or a terminal may open a connection, as far as the rules say.

export interface NetworkRuleDecision {
  readonly decision: StoredPermissionRule['action'];
  readonly pattern: string;
  readonly scope: 'user' | 'project' | 'session';
}

export interface NetworkDestination {
  readonly host: string;
  readonly port: number;
}

/** What forbids counts more than what asks, and that more than what allows; the scope only names the rule. */
export function decideByNetworkRules(
  { host, port }: NetworkDestination,
  scopes: readonly (readonly [NetworkRuleDecision['scope'], readonly StoredPermissionRule[]])[],
): NetworkRuleDecision | undefined {
  // Keeps the order of the scopes, which settles which rule is named when several have the same
  // action.
  const matching = scopes.flatMap(([scope, rules]) =>
    enforcedRules([rules])
      .filter(({ specifier }) => specifier.kind === 'network' && matchesWebFetchHost(specifier, host, port))
      .map(({ rule }) => ({ decision: rule.action, pattern: rule.pattern, scope })),
  );
  // With an allow from the user and a deny from the session, the deny is returned with scope
  // session. Two denies give the one from the earlier scope.
  return (['deny', 'ask', 'allow'] as const)
    .map((action) => matching.find(({ decision }) => decision === action))
    .find((found) => found !== undefined);
}

export interface NetworkRuleQuestion extends NetworkDestination {
  readonly sessionId?: string;
  readonly projectCwd?: string;
}

type Rules = Pick<PermissionManager, 'rules' | 'sessionRulesFor' | 'ensureProjectRulesLoaded'>;

export async function networkRuleDecision(
  manager: Rules,
  { host, port, sessionId, projectCwd }: NetworkRuleQuestion,
): Promise<NetworkRuleDecision | undefined> {
  const project = projectCwd === undefined ? undefined : await manager.ensureProjectRulesLoaded(projectCwd);
  return decideByNetworkRules({ host, port }, [
    ['user', manager.rules],
    ['project', rulesOf(project)],
    ['session', manager.sessionRulesFor(sessionId)],
  ]);
}

function rulesOf(project: ProjectRulesState | undefined): readonly StoredPermissionRule[] {
  // Thrown and not treated as an empty list, since otherwise a deny in an unreadable file would
  // silently stop counting.
  if (project?.ok === false) throw project.error;
  return project?.rules ?? [];
}

export interface NetworkRequest {
  readonly host: string;
  readonly port: number;
  readonly source: string;
  readonly network: 'public' | 'local' | 'unverified';
  /** In which an allow rule may speak for this connection. */
  readonly ruleScopes: readonly NetworkRuleDecision['scope'][];
}

export interface NetworkPermission {
  readonly permission: PermissionDecision;
  /** An answer that is remembered holds for this connection alone. */
  readonly identity: string;
  readonly destination: NetworkDestination;
  readonly reasonKey: string;
  readonly rule?: NetworkRuleDecision;
}

type Decisions = Rules & Pick<PermissionManager, 'evaluatePermission' | 'issuedRequestOf' | 'pipelineResult'>;

export async function checkNetworkPermission(
  manager: Decisions,
  request: NetworkRequest,
  context: PermissionContext,
): Promise<NetworkPermission> {
  const { port, source } = request;
  const canonical = canonicalHost(request.host);
  // An invalid host keeps its given text, so that the identity and the destination can still name
  // it.
  const host = canonical ?? request.host;
  const destination = Object.freeze({ host, port });
  // The source is part of the key, so the same host and port asked for by two sources have two
  // identities. The host is the canonical one where there is one, so its spellings share a key.
  const identity = canonicalStringify({ kind: 'network', host, port, source });
  const isValid = canonical !== undefined && isPort(port);
  const { rule, denial } = isValid
    ? await countingRule(manager, { ...request, host }, context)
    : { denial: { code: 'invalid-network-destination', reason: 'Network destination is invalid' } };

  // A denial already in the context wins over one found here.
  const admissionDenial = context.admissionDenial ?? denial;
  const first = manager.evaluatePermission('sandbox_network', 'builtin', 'network', undefined, {
    ...context,
    approvalCacheKey: identity,
    ...(admissionDenial && { admissionDenial }),
  });
  // The manager finds the issued request by the decision object itself, so this needs the very
  // value returned above and not a copy.
  const issued = manager.issuedRequestOf(first);
  if (!issued) throw new Error('Network permission request was not issued');
  // Reuses the issued request and puts the rule's pattern in the slot named by its action: a deny
  // for a.test sets rules.deny to that pattern. Without a rule the first decision stands.
  const permission = rule
    ? manager.pipelineResult(
        { ...issued.request, rules: { ...issued.request.rules, [rule.decision]: rule.pattern } },
        issued.hostTerminalContext,
      )
    : first;
  if (!permission.reasonCode) throw new Error('Network permission decision has no reason code');
  return { permission, identity, destination, reasonKey: permission.reasonCode, ...(rule && { rule }) };
}

/** Beyond the public network a rule may only forbid or ask: its name could lead anywhere there. */
async function countingRule(
  manager: Rules,
  { host, port, network, ruleScopes }: NetworkRequest,
  { sessionId, projectRulesCwd }: PermissionContext,
): Promise<{ rule?: NetworkRuleDecision; denial?: CodedReason }> {
  try {
    const rule = await networkRuleDecision(manager, { host, port, sessionId, projectCwd: projectRulesCwd });
    // A deny or an ask counts on every network. An allow counts only on the public one and from a
    // listed scope: for a local destination it yields an empty result, and the request is decided
    // as if no rule matched.
    const counts = rule && (rule.decision !== 'allow' || (network === 'public' && ruleScopes.includes(rule.scope)));
    return counts ? { rule } : {};
  } catch (error) {
    // Only a rules file that cannot be read turns into a denial; other errors reach the caller.
    if (!(error instanceof RulesFileError)) throw error;
    return { denial: { code: 'policy-unreadable', reason: error.message } };
  }
}
