/*
 * Makes the check that a browser tool awaits before a tab goes somewhere: it resolves to let the
 * navigation happen and throws a coded error to refuse. Address rules come first and may need a
 * one-time answer, then the session's consent to the site, which is asked for only if not yet
 * held. After each answer the controller's binding and the policy epoch are tested again, since
 * both can change during the wait.
 */
import { randomUUID } from 'node:crypto';
import { browserSiteOf } from '../../../shared/browser-site.ts';
import { CodedError } from '../../../shared/coded-error.ts';
import {
  isRemoteControllerBoundToSession,
  refreshRemoteControllerBoundToSession,
} from '../../../shared/remote-controller.ts';
import { type ApprovalDecision, type ApprovalRequest, NO_APPROVER_REASON } from '../../permissions/contracts.ts';
import { ONE_TIME_ANSWER } from './approval-request.ts';
import { captureToolApprovalWait } from '../ceiling.ts';
import { isAllowed } from './gate-answer.ts';
import type { ToolCall } from '../tool-call.ts';

const refuse = (reason: string): never => {
  throw new CodedError('browser-navigation-refused', reason);
};

/** Before the agent's browser goes somewhere: the rules about addresses, and once for each site the user's consent. */
export function createBrowserSiteGuard(call: ToolCall): (url: string, signal?: AbortSignal) => Promise<void> {
  const { permissionManager: manager, approvalGate: gate, screenUrl } = call.services;
  const { remoteControllerAuthority: authority } = call.permissionContext;
  const { sessionId, cwd, input } = call;

  return async (url, ownSignal) => {
    // Either signal may be missing. The combined one aborts as soon as one of them does, and never
    // if there are none.
    const signals = [call.signal, ownSignal].filter((signal) => signal !== undefined);
    const signal = AbortSignal.any(signals);
    const site = browserSiteOf(url);
    // A URL that yields no site is refused in the same way as a call that has nobody to ask.
    if (!manager || !gate || !sessionId || site === undefined || !call.canAskPerson) {
      call.noteApprovalUnavailable();
      return refuse(NO_APPROVER_REASON);
    }
    signal.throwIfAborted();
    const isStillBound = () => refreshRemoteControllerBoundToSession(authority, sessionId);
    if (!(await isStillBound())) refuse('remote-controller-revoked');

    // One epoch serves the whole navigation, so a policy change during the first question also
    // counts against the second.
    const epoch = manager.getPolicyEpoch();
    const isPolicyOf = (before: string) => manager.getPolicyEpoch() === before;
    const ask = (more: Partial<ApprovalRequest> & { reason: string }): Promise<ApprovalDecision> =>
      gate.requestAndWait({
        id: randomUUID(),
        category: 'tool',
        toolName: call.tool.name,
        source: 'builtin',
        toolCategory: 'network',
        args: { url },
        createdAt: Date.now(),
        sessionId,
        abortSignal: signal,
        toolApprovalWait: captureToolApprovalWait(),
        ...(authority && { remoteControllerAuthority: authority }),
        ...ONE_TIME_ANSWER,
        ...more,
      });

    const rules = manager.checkNetworkRules?.(url, cwd, false);
    if (rules?.admissionDenial !== undefined) refuse(rules.admissionDenial);
    if (rules?.decision === 'deny') refuse('Browser destination denied');
    const isApprovedUrl = call.humanApproved && input['url'] === url;
    const isSuspect = rules?.exfiltration !== undefined || screenUrl?.(url, false) !== undefined;
    if (rules?.decision === 'ask' || (isSuspect && !isApprovedUrl)) {
      const answer = await ask({
        reason:
          rules?.decision === 'ask'
            ? 'A destination rule requires approval for this navigation.'
            : 'This navigation carries an exfiltration signal and requires human consent.',
      });
      if (answer.choice !== 'allow-once' || !isAllowed(answer)) refuse('Browser navigation denied');
      signal.throwIfAborted();
      if (!(await isStillBound()) || !isPolicyOf(epoch)) refuse('Browser navigation authority changed');
    }

    if (manager.browserSites.allows(sessionId, url)) {
      signal.throwIfAborted();
      // The refresh has to be awaited; the second test runs without a wait, right before the
      // result is used.
      const isBound = (await isStillBound()) && isRemoteControllerBoundToSession(authority, sessionId);
      if (!isBound || !isPolicyOf(epoch)) refuse('Browser navigation authority changed');
      return;
    }
    const answer = await ask({
      browserSite: { url, site },
      reason: 'Opening this site requires session consent.',
    });
    signal.throwIfAborted();
    if (!(await isStillBound())) refuse('remote-controller-revoked');
    if (!isPolicyOf(epoch) || !isRemoteControllerBoundToSession(authority, sessionId)) {
      refuse('Permission policy changed during site approval');
    }
    // The answer alone isn't enough: the gate must also hand over a choice for this session and
    // URL. Without that method there is no choice, and the site is refused.
    const choice = gate.consumeBrowserSiteChoice?.(answer, sessionId, url);
    if (answer.choice !== 'allow-once' || !choice || !isAllowed(answer)) return refuse('Browser site opening denied');
    signal.throwIfAborted();
    // Stored last, so an aborted or refused opening leaves no consent behind for the next
    // navigation.
    manager.browserSites.allow(sessionId, url, choice);
  };
}
