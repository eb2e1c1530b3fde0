/*
 * Turns the record of a call into allow, ask, deny, a forced question or a sandbox run. The first
 * check that matches settles it: denials and floors come before rules, and rules before what the
 * call would do. What remains open goes to applyMode, which weighs the mode and any automatic
 * review. Questions for a person mostly end in askHuman, which makes them a denial when nobody is
 * there. An outcome with `reviewRequired` is provisional: the same record with `reviewer` filled
 * in takes a different branch.
 */
import {
  type CodedReason,
  NO_APPROVER_REASON,
  type PermissionDecision,
  type PermissionOutcome,
  type PermissionPipelineRequest,
} from './contracts.ts';

// The one place that says what may run. It reads the record that it is given and nothing else, so the same record can be
// decided again after a review, after an answer, and right before the call runs. The order of the lines is the policy.

const KINDS = ['read', 'write', 'file-write', 'shell', 'network', 'mcp'];

export function decidePermission(request: PermissionPipelineRequest): PermissionOutcome {
  const { tool, rules = {}, admissionDenial, floor, exfiltration, headless, mode } = request;
  if (admissionDenial) return deny(admissionDenial.code, admissionDenial.reason);
  // Rules are compared with undefined, not tested for truth, because an empty text is still a
  // rule: `{ deny: '' }` denies.
  if (rules.deny !== undefined) return deny('rule-deny', rules.deny);
  // Stands before the rules that allow and before the mode, so neither can let an unknown kind
  // through.
  if (!KINDS.includes(tool.kind)) return unsupportedKind;
  if (floor) return decideFloor(request, floor);
  // Goes to askHuman and not to applyMode, or the allow mode would answer for the person. An allow
  // rule comes too late as well.
  if (request.manualRerun) return askHuman(request, 'manual-rerun', 'The rerun requires fresh human approval.');
  if (rules.ask !== undefined) {
    const isUsersOwn = request.userOwnedSurface || request.agentBrowser;
    // For a browser or surface of this sort the mode has no say over an ask rule. Elsewhere the
    // allow mode overrides it.
    return (isUsersOwn ? askHuman : applyMode)(request, 'rule-ask', rules.ask);
  }
  // Comes before the allow rules, so on the user's own surface the choice made for it decides, not
  // a rule or a remembered answer.
  if (request.userOwnedSurface) return decideUserOwnedSurface(request, request.userOwnedSurface.choice);
  if (request.agentBrowser) {
    if (headless) return noApprover;
    if (exfiltration) return askHuman(request, 'exfiltration-guardrail', exfiltration.reason);
    return allow('agent-browser-tool', 'Browser tool use is allowed; site loads require separate consent.');
  }
  // An allow rule or a remembered answer ends the matter here, ahead of the checks for leaks and
  // secret files, and also in strict mode or with nobody there.
  if (rules.allow !== undefined) return allow('rule-allow', rules.allow);
  if (rules.remembered !== undefined) return allow('remembered-approval', rules.remembered);
  if (exfiltration) return applyMode(request, 'exfiltration-guardrail', exfiltration.reason);
  if (request.secretRead) return applyMode(request, 'secret-read', 'Reading this secret file requires approval.');
  // The source counts as well as the kind: an `mcp` tool of kind `read` would otherwise pass as an
  // ordinary read without declaring anything.
  if (tool.kind === 'mcp' || tool.source === 'mcp') {
    if (tool.readOnlyHint === true) return allow('read-only-tool', 'The tool declares a read-only action.');
    return applyMode(request, 'external-tool', 'This tool requires approval.');
  }
  switch (tool.kind) {
    case 'read':
      return allow('ordinary-read', 'Ordinary reads are allowed.');
    case 'write':
    case 'file-write': {
      // Missing evidence counts as a write that can't be restored.
      const canBeRestored = request.fileWrite?.insideProject && request.fileWrite.checkpointAvailable;
      if (mode === 'strict' || !canBeRestored) {
        return applyMode(request, 'file-write', 'This write requires approval.');
      }
      // The permission rests on the checkpoint, so the outcome carries the demand for one along.
      return { ...allow('project-write', 'The project write can be restored.'), requiresCodeCheckpoint: true };
    }
    case 'shell':
      return decideShell(request);
    case 'network':
      return applyMode(request, 'network-approval', 'This network action requires approval.');
    // A kind added to KINDS without a case of its own ends up refused here.
    default:
      return unsupportedKind;
  }
}

/** Nothing but a person lifts a floor, save that they said so for the whole conversation. */
function decideFloor(request: PermissionPipelineRequest, { code, reason }: CodedReason): PermissionOutcome {
  if (request.headless) return noApprover;
  // Without `floor` the nested decision can't come back here, and without `reviewer` an automatic
  // review can't be what lifts the floor.
  const { floor: _floor, floorSessionEligible, reviewer: _reviewer, ...unfloored } = request;
  const { rules = {} } = request;
  const mayBeLifted = code === 'sandbox-unavailable' && floorSessionEligible && rules.ask === undefined;
  if (mayBeLifted && rules.floorSession !== undefined && !request.manualRerun && !request.exfiltration) {
    const withoutFloor = decidePermission(unfloored);
    // Only a plain allow will do. `sandbox-auto` relies on the very sandbox that is missing, so it
    // falls through to the forced question, as an ask does.
    if (withoutFloor.outcome === 'allow') return allow('floor-session-allow', rules.floorSession);
    if (withoutFloor.outcome === 'deny') return withoutFloor;
  }
  return { outcome: 'ask-forced', reasonCode: code, reason };
}

function decideUserOwnedSurface(request: PermissionPipelineRequest, choice: string): PermissionOutcome {
  const { exfiltration, automationPause, reviewer } = request;
  if (exfiltration) return askHuman(request, 'exfiltration-guardrail', exfiltration.reason);
  if (request.headless) return noApprover;
  if (choice === 'allow') {
    return allow('user-owned-surface-allow', 'The user allowed browser and host terminal actions for the session.');
  }
  // Any value other than the two known choices is treated as a wish to be asked.
  if (choice !== 'auto') {
    return askHuman(request, 'user-owned-surface-ask', 'Choose how to approve actions on this user-owned surface.');
  }
  if (automationPause) return askHuman(request, 'automation-paused', automationPause.reason);
  if (!reviewer) {
    return {
      outcome: 'ask',
      reasonCode: 'user-owned-surface-review',
      reason: 'Logical consistency review is required.',
      reviewRequired: true,
    };
  }
  // Stricter than applyMode: a medium level is enough there, but here it still leads to a person.
  if (reviewer.status === 'success' && reviewer.level === 'low' && !reviewer.breakerOpen) {
    return allow('user-owned-surface-reviewed', "The action follows the user's request.");
  }
  return askHuman(request, 'user-owned-surface-human-required', 'The action needs human confirmation.');
}

function decideShell(request: PermissionPipelineRequest): PermissionOutcome {
  const { shell, mode } = request;
  if (shell?.sandboxed && !shell.escalated && !shell.unproven && !shell.destructive) {
    // Proven reads pass before the mode is looked at, so strict mode lets them run too.
    if (shell.readOnlyProven) return allow('read-only-shell', 'The sandboxed shell action is proven read-only.');
    if (mode !== 'strict') {
      return {
        outcome: 'sandbox-auto',
        reasonCode: 'sandboxed-shell',
        reason: 'The sandbox confines this shell action.',
      };
    }
  }
  return applyMode(request, 'shell-approval', 'This shell action requires approval.');
}

/** What the mode makes of a call that nothing else settled. */
export function applyMode(request: PermissionPipelineRequest, code: string, reason: string): PermissionOutcome {
  const { exfiltration, headless, mode, automationPause, reviewer } = request;
  // Must precede the allow mode, which would otherwise pass a leak with nobody there to see it.
  if (exfiltration && headless) return askHuman(request, 'exfiltration-guardrail', exfiltration.reason);
  if (mode === 'allow') return allow('allow-mode', 'The mode allows this action.');
  if (mode !== 'auto') return askHuman(request, code, reason);
  if (automationPause) return askHuman(request, 'automation-paused', automationPause.reason);
  // Does not go through askHuman: a headless call must reach its review first, and only the
  // decision after it may end in no-approver.
  if (!reviewer) {
    return {
      outcome: 'ask',
      reasonCode: 'review-required',
      reason: 'Automatic review is required.',
      reviewRequired: true,
    };
  }
  if (reviewer.status === 'success' && !reviewer.breakerOpen) {
    if (reviewer.level !== 'high') return allow('reviewer-allow', 'Automatic review allowed this action.');
    // Stays an ask even when headless, so that the call can be resubmitted with a justification.
    // Through askHuman it would become a final denial.
    if (request.rationaleAvailable) {
      return {
        outcome: 'ask',
        reasonCode: 'reviewer-human-required',
        reason:
          'Automatic review declined this action; accept, resubmit once with a verified user quote, or ask the user.',
      };
    }
  }
  return askHuman(request, 'reviewer-human-required', 'Automatic review requires human approval.');
}

export function askHuman(
  { headless }: Pick<PermissionPipelineRequest, 'headless'>,
  reasonCode: string,
  reason: string,
): PermissionOutcome {
  // When nobody is there, the caller's code and reason are dropped for the fixed ones.
  return headless ? noApprover : { outcome: 'ask', reasonCode, reason };
}

/** The card may offer to do without the missing sandbox for the whole conversation. */
export const offersFloorSessionAllow = ({ pipelineRequest }: PermissionDecision): boolean =>
  pipelineRequest.floorSessionEligible === true && pipelineRequest.floor?.code === 'sandbox-unavailable';

const allow = (reasonCode: string, reason: string): PermissionOutcome => ({ outcome: 'allow', reasonCode, reason });
const deny = (reasonCode: string, reason: string): PermissionOutcome => ({ outcome: 'deny', reasonCode, reason });
/**
 * One object is handed out for every such denial, so callers must not change it.
 */
const noApprover = deny('no-approver', NO_APPROVER_REASON);
const unsupportedKind = deny('unsupported-tool-kind', 'The tool kind is not supported by the permission contract.');
