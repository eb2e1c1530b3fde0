/*
 * Admits a turn only when the loop is neither changing its session nor running another turn, then
 * runs its body under an authority built from the options and the caller's own. A controller made
 * here is what the body listens to; the caller's signal and the registry of running turns both
 * abort through it. The loop holds that controller until the turn settles, whether it succeeds or
 * fails.
 */
import { CodedError } from '../../../shared/coded-error.ts';
import { definedFields } from '../../../shared/defined-fields.ts';
import { consumeUnattendedTurnAuthority } from '../../permissions/unattended-authority.ts';
import type { TurnCallbacks, TurnResult, TurnRunOptions } from '../contracts.ts';
import type { ConversationLoop } from '../conversation-loop.ts';
import { dropGuidance } from './guidance.ts';
import {
  currentInvocationAuthority,
  type InvocationAuthority,
  runWithInvocationAuthority,
} from '../invocation-authority.ts';
import { registerRunningTurn } from './running-turns.ts';

// Lets one turn in at a time, and gives it the authority that everything inside it acts on.
export async function runTurn(
  loop: ConversationLoop,
  input: string,
  callbacks: TurnCallbacks,
  abortSignal: AbortSignal | undefined,
  options: TurnRunOptions,
): Promise<TurnResult> {
  if (loop.isSessionTransitioning()) throw new CodedError('conversation-loop:session-transition-in-progress');
  if (loop.hasActiveTurn()) throw new CodedError('conversation-loop:turn-in-progress');
  if (loop.projectWorkRevoked) {
    return { text: '', toolCalls: [], route: 'general', stopReason: 'interrupted', projectWorkRevoked: true };
  }
  // Kept so that a later revocation can be matched to this session: if the epoch has moved by the
  // end, the result goes back without the mark.
  const epoch = loop.sessionEpoch;
  const controller = new AbortController();
  const { signal } = controller;
  const forward = () => controller.abort(abortSignal?.reason);
  // A signal that has already been aborted does not fire its event again, so this case is passed
  // on by hand.
  if (abortSignal?.aborted) forward();
  abortSignal?.addEventListener('abort', forward, { once: true });
  loop.currentAbortController = controller;

  const settled = (async () => {
    try {
      const { runTurnBody } = await import('./turn-body.ts');
      return await runWithInvocationAuthority(authorityOf(loop, options, signal), () =>
        runTurnBody(loop, input, callbacks, signal, options),
      );
    } finally {
      abortSignal?.removeEventListener('abort', forward);
      loop.currentAbortController = null;
      dropGuidance(loop, callbacks, 'turn-ended');
    }
  })();
  // The work has already begun, but the import is awaited before the body runs, so the turn is
  // registered by the time the body starts.
  registerRunningTurn({ abort: (reason) => controller.abort(reason), settled });
  const result = await settled;
  return loop.projectWorkRevoked && loop.sessionEpoch === epoch ? { ...result, projectWorkRevoked: true } : result;
}

/**
 * Evaluated as an argument, before the new authority is in force, so currentInvocationAuthority()
 * still answers with the one around the caller.
 */
function authorityOf(
  { deps }: ConversationLoop,
  { remoteControllerAuthority, unattendedAuthority, originSource, approvalReasonPrefix }: TurnRunOptions,
  abortSignal: AbortSignal,
): InvocationAuthority {
  // What was withheld from whoever started this turn stays withheld in it.
  const { allowExternalHooks, withholdSessionAuthority } = currentInvocationAuthority() ?? {};
  // Only an undefined prefix leaves the floor out; an empty text still sets one.
  return definedFields({
    remoteControllerAuthority,
    headless: deps.headless || undefined,
    ownerUnattended: consumeUnattendedTurnAuthority(unattendedAuthority) || undefined,
    approvalSurface: deps.approvalSurface,
    overlayTriggerOrigin: originSource,
    floor: approvalReasonPrefix === undefined ? undefined : { code: 'other-principal', reason: approvalReasonPrefix },
    allowExternalHooks,
    withholdSessionAuthority,
    abortSignal,
  });
}
