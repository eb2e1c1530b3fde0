/*
 * Builds and checks the frozen record that ties an approval to one exact call.
 * `createActionIdentity` checks the members, replaces the input by its digest, digests the whole
 * body and puts the result through `assertActionIdentity`. That function also judges identities
 * from elsewhere: it computes the digest again from the members, so a changed member no longer
 * fits. Both use `assertMembers`, and `isValidActionIdentity` turns the throw into a boolean.
 */
import { isChatSendInputOrigin, type TrustOrigin } from '../../../../shared/chat-origin.ts';
import { hasExactKeys, isRecord } from '../../../../shared/is-record.ts';
import type { RationaleProvenance } from '../../../conversation/rationale-ports.ts';
import { assertCanonicalJson, canonicalCopy, digestOf, frozenCopy, INPUT_LIMITS } from './canonical-record.ts';
import { assertText, boundedStringList, hasShape, isBoolean, isDigest, isOneOf, type Shape } from './fields.ts';
import { type ActionIdentity, RATIONALE_CONTRACT_VERSION } from './records.ts';

// Everything that an approval of a call rests on. If any of it is different when the call is to run, it was another call.

type Members = Omit<
  ActionIdentity,
  'contractVersion' | 'invocationTrustOrigin' | 'finalInputDigest' | 'actionDigest'
> & { readonly invocationTrustOrigin: string };

export type ActionIdentityInput = Members & { readonly finalInput: unknown };

export function createActionIdentity(input: ActionIdentityInput): ActionIdentity {
  assertMembers(input);
  // The input and the plan are held to the same limits, but only the input's digest goes into the
  // identity, while the plan is kept whole.
  const finalInput = canonicalCopy(input.finalInput, 'finalInput', INPUT_LIMITS);
  assertCanonicalJson(input.sandboxExecutionPlan, 'sandboxExecutionPlan', INPUT_LIMITS);
  const body = frozenCopy({
    anchorId: input.anchorId,
    invocationTrustOrigin: input.invocationTrustOrigin,
    rationaleProvenance: input.rationaleProvenance,
    toolName: input.toolName,
    toolVersion: input.toolVersion,
    source: input.source,
    category: input.category,
    pluginId: input.pluginId,
    mcpServerId: input.mcpServerId,
    workerId: input.workerId,
    finalInputDigest: digestOf(finalInput),
    approvalCacheKey: input.approvalCacheKey,
    canonicalTargets: input.canonicalTargets,
    requestedEffects: input.requestedEffects,
    affectedResources: input.affectedResources,
    requiredAuthority: input.requiredAuthority,
    policyEpoch: input.policyEpoch,
    registryGeneration: input.registryGeneration,
    sandboxGeneration: input.sandboxGeneration,
    sandboxExecutionPlan: input.sandboxExecutionPlan,
  });
  // The version and the digest stay outside the digested body. `assertActionIdentity` takes off
  // the same two before it digests, and the two places must agree or no identity would pass.
  const identity = Object.freeze({
    contractVersion: RATIONALE_CONTRACT_VERSION,
    ...body,
    actionDigest: digestOf(body),
  }) as ActionIdentity;
  // A member that is in the body but missing from `MEMBERS` shows up here, at creation, and not at
  // some later check.
  assertActionIdentity(identity);
  return identity;
}

/**
 * `satisfies` refuses a name that is no member but does not notice one left out. An identity that
 * has the forgotten member would then fail in `hasExactKeys`.
 */
const MEMBERS = [
  'contractVersion',
  'anchorId',
  'invocationTrustOrigin',
  'rationaleProvenance',
  'toolName',
  'toolVersion',
  'source',
  'category',
  'finalInputDigest',
  'canonicalTargets',
  'requestedEffects',
  'affectedResources',
  'requiredAuthority',
  'policyEpoch',
  'registryGeneration',
  'sandboxGeneration',
  'sandboxExecutionPlan',
  'actionDigest',
] as const satisfies readonly (keyof ActionIdentity)[];
const OPTIONAL_MEMBERS = ['pluginId', 'mcpServerId', 'workerId', 'approvalCacheKey'] as const;

export function assertActionIdentity(value: unknown): asserts value is ActionIdentity {
  assertCanonicalJson(value, 'ActionIdentity');
  // Null or a number can be canonical JSON too. Such a value becomes an empty object and fails at
  // the contract version, not at the destructuring.
  const identity = (isRecord(value) ? value : {}) as unknown as ActionIdentity;
  const { contractVersion, actionDigest, ...body } = identity;
  if (contractVersion !== RATIONALE_CONTRACT_VERSION) throw new TypeError('invalid ActionIdentity contract version');
  assertMembers(identity);
  // The input is not kept, so its digest can only be checked for its form. The action digest is
  // computed anew: a `policyEpoch` changed from "e1" to "e2" is enough to make it differ.
  if (!isDigest(identity.finalInputDigest) || actionDigest !== digestOf(body)) {
    throw new TypeError('invalid ActionIdentity digest');
  }
  // Optional members count only when present. A builtin call with just an `approvalCacheKey` must
  // have exactly 19 keys, the 18 required ones and that one.
  const present = OPTIONAL_MEMBERS.filter((member) => identity[member] !== undefined);
  if (!hasExactKeys(identity, [...MEMBERS, ...present])) throw new TypeError('ActionIdentity has other members');
}

export function isValidActionIdentity(value: unknown): value is ActionIdentity {
  try {
    assertActionIdentity(value);
    return true;
  } catch {
    return false;
  }
}

/**
 * Runs on a raw input as well as on a finished identity, so it may touch only members that both
 * have; the input and the digests are left to the callers.
 */
function assertMembers(identity: Members): void {
  assertText(identity.anchorId, 'anchorId', 256);
  assertText(identity.toolName, 'toolName', 256);
  assertText(identity.toolVersion, 'toolVersion', 128);
  assertText(identity.requiredAuthority, 'requiredAuthority', 160);
  assertText(identity.policyEpoch, 'policyEpoch', 256);
  assertText(identity.registryGeneration, 'registryGeneration', 256);
  assertText(identity.sandboxGeneration, 'sandboxGeneration', 256);
  for (const member of OPTIONAL_MEMBERS) {
    if (identity[member] !== undefined) assertText(identity[member], member, 512);
  }
  if (!isTrustOrigin(identity.invocationTrustOrigin) || !isCategory(identity.category)) {
    throw new TypeError('invalid action trust origin or category');
  }
  if (!isValidProvenance(identity.rationaleProvenance)) throw new TypeError('invalid rationale provenance');
  if (!hasItsOwner(identity)) throw new TypeError('action source does not match its owner');
  boundedStringList(identity.canonicalTargets, 'canonicalTargets', 32, 1024);
  boundedStringList(identity.requestedEffects, 'requestedEffects', 8, 160);
  boundedStringList(identity.affectedResources, 'affectedResources', 8, 160);
}

const isCategory = isOneOf('read', 'write', 'shell', 'network', 'meta');
const isForeignOrigin = isOneOf('llm-tool-arg', 'agent-message', 'file-content');
const isTrustOrigin = (value: unknown): value is TrustOrigin => isForeignOrigin(value) || isChatSendInputOrigin(value);

/** A plugin may bring an MCP server of its own, so the tools of a server may name both. */
function hasItsOwner({ source, pluginId, mcpServerId, workerId }: Members): boolean {
  // A tool with plugin "p1" and server "s1" passes as `mcp` but not as `plugin`. The default is
  // reached when a value from outside names a source that is not listed.
  switch (source) {
    case 'builtin':
      return pluginId === undefined && mcpServerId === undefined && workerId === undefined;
    case 'plugin':
      return pluginId !== undefined && mcpServerId === undefined;
    case 'mcp':
      return mcpServerId !== undefined;
    default:
      return false;
  }
}

const PROVENANCE: Shape<RationaleProvenance> = {
  startedFromUserKeyboard: isBoolean,
  taint: isOneOf('none', 'external-content', 'other-principal'),
};
export const isValidProvenance = (value: unknown): value is RationaleProvenance => hasShape(value, PROVENANCE);
