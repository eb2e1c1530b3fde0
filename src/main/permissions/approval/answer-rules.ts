/*
 * Decides whether an answer stays within what its request offered, and builds the decision from
 * it. The checks run from the choice itself over the folder to the extras, and the first objection
 * is returned as the rejection. Without one, the known fields are copied into a new frozen object,
 * so nothing else that the answer carried gets into the decision.
 */
import { APPROVAL_CHOICES, type ApprovalResponse, EGRESS_SCOPES } from '../../../shared/approval.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { isBrowserSiteChoice, isUserOwnedSurfaceChoice } from '../../../shared/permission-vocabulary.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';

// An answer grants what its card offered and nothing else, whatever a page may send.

export type JudgedAnswer = { readonly decision: ApprovalDecision } | { readonly rejection: string };

export function judgeAnswer(request: ApprovalRequest, answer: ApprovalResponse): JudgedAnswer {
  const rejection = rejectionOf(request, answer);
  if (rejection) return { rejection };
  const { choice, rememberPattern, egressScope, browserSiteChoice, userOwnedSurfaceChoice, elicitationContent } =
    answer;
  // The id comes from the request, not from the answer. A null pattern or form becomes undefined
  // and so leaves no field behind.
  const fields = {
    requestId: request.id,
    choice,
    rememberPattern: rememberPattern ?? undefined,
    egressScope,
    browserSiteChoice,
    userOwnedSurfaceChoice,
    elicitationContent: elicitationContent ?? undefined,
  };
  return { decision: Object.freeze(definedFields(fields)) as ApprovalDecision };
}

function rejectionOf(request: ApprovalRequest, answer: ApprovalResponse): string | undefined {
  const { choice } = answer;
  // Without a list the general choices apply. An empty list is still a list: includes gives false,
  // not undefined, and every choice is refused.
  const isOffered = request.allowedChoices?.includes(choice) ?? APPROVAL_CHOICES.includes(choice);
  if (!isOffered) return 'the choice was not offered';
  if (request.forceExplicit && choice !== 'allow-once' && choice !== 'deny-once') {
    return 'this request takes an answer for one time only';
  }
  return folderRejection(request, answer) ?? extrasRejection(request, answer);
}

/** Only the folder that the card named can be opened. */
function folderRejection(
  { kind, outOfAllowedDir }: ApprovalRequest,
  { choice, rememberPattern }: ApprovalResponse,
): string | undefined {
  // With '/d/x' as suggested parent, 'allow-session' with '/d/x' passes, while '/' or no folder is
  // refused. A one-time allowance or a denial must not name a folder at all.
  const opensFolder = kind === 'out-of-allowed-dir' && (choice === 'allow-session' || choice === 'allow-always');
  const folder = rememberPattern ?? undefined;
  if (!opensFolder) return folder === undefined ? undefined : 'this answer names no folder';
  return folder && folder === outOfAllowedDir?.suggestedParent ? undefined : 'the folder was not offered';
}

function extrasRejection(request: ApprovalRequest, answer: ApprovalResponse): string | undefined {
  const { egressScope, browserSiteChoice, userOwnedSurfaceChoice, elicitationContent } = answer;
  // Extras go with 'allow-once' alone; a denial or a lasting choice that carries one is refused as
  // a whole.
  const isAllowed = answer.choice === 'allow-once';
  if (egressScope !== undefined) {
    const isKnown = EGRESS_SCOPES.includes(egressScope);
    // 'once' needs no listing among the scopes, but the request must still be about a network
    // host.
    const isOffered = egressScope === 'once' || request.egressHost?.scopes.includes(egressScope);
    if (!isAllowed || !request.egressHost || !isKnown || !isOffered) return 'the network scope was not offered';
  }
  if (
    browserSiteChoice !== undefined &&
    !(isAllowed && request.browserSite && isBrowserSiteChoice(browserSiteChoice))
  ) {
    return 'the site choice was not offered';
  }
  if (userOwnedSurfaceChoice !== undefined) {
    // When the question is the fallback after a review, the surface is named but the choice about
    // it is not open.
    const isAsked = request.userOwnedSurface && !request.userOwnedSurfaceReviewFallback;
    if (!isAllowed || !isAsked || !isUserOwnedSurfaceChoice(userOwnedSurfaceChoice)) {
      return 'the choice for your own tabs and terminals was not offered';
    }
  }
  // Null counts as no form. A real one must be a record and answer a request whose arguments carry
  // a schema.
  const hasForm = elicitationContent !== undefined && elicitationContent !== null;
  if (hasForm && !(isAllowed && isRecord(elicitationContent) && isRecord(request.args['requestedSchema']))) {
    return 'this request asks for no input';
  }
  return undefined;
}
