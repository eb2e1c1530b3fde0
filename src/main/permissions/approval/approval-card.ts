/*
 * Builds the card that a window shows for a request and checks the proof that comes back with an
 * answer. CardSigner copies a fixed list of request fields, adds a fresh nonce and facts from the
 * host, and signs the result. The gate keeps the card; verification compares the returned nonce
 * and hmac with that kept card and computes nothing anew.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import type { ApprovalCard, ApprovalRequestFacts, ShellRuleSuggestion } from '../../../shared/approval.ts';
import { canonicalStringify } from '../../../shared/canonical-json.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import type { ApprovalRequest } from '../contracts.ts';

// What a window gets to see of a question, and the proof by which its answer is known again.

const SHOWN = [
  'id',
  'category',
  'kind',
  'toolName',
  'toolCategory',
  'source',
  'sourcePluginId',
  'approvalScope',
  'sessionId',
  'args',
  'reason',
  'approvalReasonPrefix',
  'approvalPurpose',
  'createdAt',
  'trustOrigin',
  'allowedChoices',
  'durableApprovalRecordAllowed',
  'floorSessionAllowed',
  'childProvenance',
  'target',
  'outOfAllowedDir',
  'browserSite',
  'userOwnedSurface',
  'userOwnedSurfaceReviewFallback',
  'egressHost',
  'approvalCacheKey',
  'approvalMemory',
  'reviewerVerdict',
  'ruleVerdict',
  'executionPlan',
  'sandboxCapability',
  'evaluationContext',
  'sensitivePathPattern',
] as const satisfies readonly (keyof ApprovalRequestFacts)[];

/**
 * What the request itself does not tell and the gate finds out when it asks.
 */
export interface CardFacts {
  readonly shellRule?: ShellRuleSuggestion | undefined;
  readonly projectCwd?: string | undefined;
  readonly homeFolderRefused: boolean;
  readonly requireExplicit: boolean;
}

export class CardSigner {
  /**
   * Made anew for each signer and never handed out, so a proof from another signer doesn't fit.
   */
  readonly #key = randomBytes(32);

  sign(request: ApprovalRequest, facts: CardFacts): ApprovalCard {
    const { homeFolderRefused, requireExplicit, shellRule, projectCwd } = facts;
    // A field added to the request stays hidden from windows until it is named in the list above.
    const shown = Object.fromEntries(SHOWN.map((name) => [name, request[name]])) as unknown as ApprovalRequestFacts;
    // Flags are true or absent, never false, since a false one becomes undefined and is dropped.
    const card = definedFields({
      ...shown,
      nonce: randomBytes(16).toString('hex'),
      projectCwd,
      shellRule,
      requestingAgentTitle: request.childProvenance?.childTitle,
      hostTerminalAfterExternalContent: request.hostTerminal?.afterExternalContent || undefined,
      homeFolderRefused: homeFolderRefused || undefined,
      requireExplicit: requireExplicit || undefined,
    }) as Omit<ApprovalCard, 'hmac'>;
    // Covers the nonce as well, so two cards for the same request carry different proofs.
    const hmac = createHmac('sha256', this.#key).update(canonicalStringify(card)).digest('hex');
    return Object.freeze({ ...card, hmac });
  }
}

/** The answer repeats what only the shown card holds. */
export function verifyApprovalIntegrity(
  expected: Pick<ApprovalCard, 'nonce' | 'hmac'>,
  given: { readonly nonce?: unknown; readonly hmac?: unknown },
): boolean {
  return isSameText(expected.nonce, given.nonce) && isSameText(expected.hmac, given.hmac);
}

function isSameText(expected: string, given: unknown): boolean {
  // Accepts unknown input: a missing or non-text value is a plain mismatch, not an error.
  if (typeof given !== 'string' || given.length !== expected.length) return false;
  const [a, b] = [Buffer.from(expected), Buffer.from(given)];
  // timingSafeEqual throws on buffers of unequal size, and equal text length doesn't rule that
  // out: 'é' is one character but two bytes.
  return a.length === b.length && timingSafeEqual(a, b);
}
