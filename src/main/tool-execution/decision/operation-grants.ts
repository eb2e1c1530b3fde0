/*
 * Decides whether a plugin's app may have a grant for one operation, and has the coordinator issue
 * it. The work is split in two: the inspection checks the tool, its owner, its generation, the
 * operation's rule and any read that must come first, and changes nothing itself; the issuing step
 * takes the inspected result and adds an expiry. Issuing repeats none of those checks, so it must
 * be given a result that the inspection returned for the same tool and principal.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import type { EffectiveOrigin } from '../../conversation/invocation-origin.ts';
import type { ToolInput, ToolRecord } from '../contracts.ts';
import { type ResolvedOperation, resolveOperation } from '../registry/operation-policy.ts';
import type { GenerationAccess } from '../ports.ts';

// An app of a plugin may make one change that the user has just agreed to. The grant for it names the very input, is good
// for a short time, and ends with the app's session, the plugin's generation or the user's account.

/** On whose behalf a plugin's app asks. */
export interface OperationPrincipal {
  readonly ownerPluginId: string;
  readonly generationId: string;
  /**
   * Further identity fields travel along unread here and are copied into the grant.
   */
  readonly [identity: string]: unknown;
}

export interface RequiredRead {
  readonly readTool: string;
  readonly readOperations: readonly string[];
  /**
   * How old the read may be, in milliseconds, as the tool's policy states it.
   */
  readonly maxAgeMs: number;
}

/** Who may do what, and for how long: the coordinator of the plugin host. */
export interface OperationGrants {
  /**
   * Returns the revision of a matching read, or undefined when there is none that will do, which
   * makes the inspection refuse.
   */
  latestRequiredRead(
    principal: OperationPrincipal,
    readTool: string,
    readOperations: readonly string[],
    maxAgeMs: number,
    domain: string,
  ): string | undefined;
  issue(
    grant: Record<string, unknown>,
    domain: string,
    requiredRead: RequiredRead | undefined,
  ): { token: string; grantId: string };
  /** Throws when the operation may not run any more. */
  assertExecutionAuthorized(principal: OperationPrincipal, domain: string): void;
  revokeGeneration(ownerPluginId: string, generationId: string): void;
  revokeSession(session: unknown): void;
  revokeAccount(...identity: readonly unknown[]): void;
}

/** All operations of one plugin generation under one account share a domain. */
export type OperationDomainKey = (
  principal: OperationPrincipal,
  toolName: string,
  operation: string,
  tools: readonly ToolRecord[],
) => string;

/** Watches the sign-in of a plugin through one operation. */
export interface PluginAuthLifecycle {
  beforeHandler(principal: OperationPrincipal, operation: ResolvedOperation): void | Promise<void>;
}

export interface GrantRequest {
  readonly toolName: string;
  readonly principal: OperationPrincipal;
  readonly input: ToolInput;
  /**
   * Counts as 'ui' when left out, and is handed on for resolving the operation.
   */
  readonly origin?: EffectiveOrigin;
}

export interface InspectedGrant {
  readonly operation: string;
  readonly intentHash: string;
  /**
   * Null means that the operation needs no earlier read; a read that is needed but missing never
   * gets this far.
   */
  readonly readRevision: string | null;
  readonly operationDomain: string;
  readonly requiredRead?: RequiredRead;
  /**
   * A deep copy of the input, so that changes the caller makes to its own object later don't alter
   * what is shown for approval.
   */
  readonly approvalArgs: ToolInput;
}

export interface IssueRequest {
  readonly toolName: string;
  readonly principal: OperationPrincipal;
  readonly inspected: InspectedGrant;
  /**
   * In milliseconds; a minute when left out, and held between 1 and 300,000 when issued.
   */
  readonly ttlMs?: number;
}

interface GrantNeeds {
  readonly toolRegistry: { findByName(name: string): ToolRecord | undefined; getVisibleTools(): readonly ToolRecord[] };
  readonly grants: OperationGrants | undefined;
  readonly operationDomainKey: OperationDomainKey | undefined;
  readonly generations: GenerationAccess | undefined;
}

const DEFAULT_TTL_MS = 60_000;
const MAX_TTL_MS = 300_000;

const refusal = (reason: string) => new CodedError('plugin-operation-refused', `[plugin-operation-policy] ${reason}`);

/**
 * Checks run from the tool to its owner, its generation and then the operation, and the first that
 * fails throws. Nothing is asked of the grant coordinator until the operation is known to be a
 * write.
 */
export function inspectOperationGrant(
  { toolRegistry, grants, operationDomainKey, generations }: GrantNeeds,
  { toolName, principal, input, origin = 'ui' }: GrantRequest,
): InspectedGrant {
  const tool = toolRegistry.findByName(toolName);
  if (tool?.source !== 'plugin' || !tool.operationPolicy) {
    throw refusal(`governed plugin tool '${toolName}' not found`);
  }
  const { ownerPluginId, generationId } = principal;
  if (tool.pluginId !== ownerPluginId) throw refusal('owner mismatch');
  if (!generations) throw refusal('plugin generation access is not wired');
  const { pluginGeneration } = tool;
  // The registered tool must belong to the very generation that the principal names. A tool
  // without a generation fails here as well.
  if (pluginGeneration?.pluginId !== ownerPluginId || pluginGeneration.generationId !== generationId) {
    throw refusal('tool generation mismatch');
  }
  // Tool and principal can agree on a generation that has since been replaced, so the one active
  // now is compared too.
  if (generations.activeGenerationId(ownerPluginId) !== generationId) {
    throw refusal('principal generation is not active');
  }
  // Unknown operations, and those closed to this origin, throw in here, before the rule is looked
  // at.
  const { operation, rule, intentHash } = resolveOperation(tool.operationPolicy, input, origin);
  if (rule.kind !== 'write') throw refusal('only writes receive app grants');
  if (!grants || !operationDomainKey) throw refusal('operation grants are not wired');
  const domain = operationDomainKey(principal, toolName, operation, toolRegistry.getVisibleTools());
  const requiredRead = rule.requiresRead && {
    readTool: rule.requiresRead.tool,
    readOperations: rule.requiresRead.operations,
    maxAgeMs: rule.requiresRead.maxAgeMs,
  };
  // These defaults only satisfy the types: without a required read, the next line stops before
  // using them.
  const { readTool = '', readOperations = [], maxAgeMs = 0 } = requiredRead ?? {};
  const readRevision = requiredRead && grants.latestRequiredRead(principal, readTool, readOperations, maxAgeMs, domain);
  // An undefined revision is a fault only where a read is required; otherwise it becomes null in
  // the result.
  if (requiredRead && readRevision === undefined) throw refusal('required read is missing or stale');
  return {
    operation,
    intentHash,
    readRevision: readRevision ?? null,
    operationDomain: domain,
    ...(requiredRead && { requiredRead }),
    approvalArgs: structuredClone(input),
  };
}

export function issueOperationGrant(
  grants: OperationGrants | undefined,
  { toolName, principal, inspected, ttlMs = DEFAULT_TTL_MS }: IssueRequest,
) {
  if (!grants) throw refusal('operation grants are not wired');
  const { operation, intentHash, readRevision, operationDomain, requiredRead } = inspected;
  // A lifetime of 0 becomes 1 millisecond and one of 10,000,000 becomes 300,000, counted from now
  // and not from the inspection.
  const expiresAt = Date.now() + Math.min(Math.max(ttlMs, 1), MAX_TTL_MS);
  // The principal is spread first, so that an identity field named like one of the others, such as
  // expiresAt, can't replace the value set here.
  const fields = { ...principal, toolName, operation, intentHash, readRevision, expiresAt };
  const { token, grantId } = grants.issue(fields, operationDomain, requiredRead);
  return { token, grantId, readRevision };
}
