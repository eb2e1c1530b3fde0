import { CodedError } from '../../../shared/coded-error.ts';
import type { ToolCall } from '../tool-call.ts';

const REFUSED = 'Network destination requires a new permission decision';

/**
 * A decision covers the address that a call names, not where its requests end up. Each of them, redirects included, is
 * looked at again: it may go where a rule allows it, or stay on the site that a person or a rule said yes to.
 */
export function createNetworkGuard(call: ToolCall): (url: URL) => Promise<void> {
  const { input, cwd, decision, humanApproved, services } = call;
  const approved = typeof input['url'] === 'string' && URL.canParse(input['url']) ? new URL(input['url']) : undefined;
  const isTrusted = humanApproved || (decision?.decision === 'allow' && decision.reasonCode !== 'allow-mode');
  let isFirst = true;
  return async (url) => {
    const isOwnRequest = isFirst && url.href === approved?.href;
    isFirst = false;
    const rules = services.permissionManager?.checkNetworkRules?.(url.href, cwd, input['allowPrivateNetwork'] === true);
    if (rules?.admissionDenial !== undefined) throw new CodedError('network-refused', rules.admissionDenial);
    const verdict = rules?.decision ?? 'ask';
    if (verdict !== 'deny' && isOwnRequest) return;
    if (verdict === 'allow' || (verdict === 'ask' && isTrusted && url.origin === approved?.origin)) return;
    throw new CodedError('network-refused', REFUSED);
  };
}
