/*
 * Turns a request for a network connection into the choices that its card offers. The scopes
 * listed in egressHost decide which allow buttons appear, and a rule that may be kept adds a deny
 * button and a form. When the home folder is refused, the finished options pass through one last
 * step that turns lasting grants into a single permission.
 */
import type { Translate } from '../../../i18n/runtime.ts';
import type { ApprovalCard, EgressScope } from '../../../shared/approval.ts';
import { type ApprovalOption, type ApprovalOptions, ruleAnswer } from './approval-options.ts';

/** How far a connection may be allowed, and the rule that the user may keep instead. */
export function egressOptions(request: ApprovalCard, t: Translate): ApprovalOptions {
  const { egressHost, homeFolderRefused, sessionId } = request;
  if (!egressHost) {
    return { variant: 'network', options: [], alwaysUnavailable: t('toolApprovalDialog.networkRuleUnavailable') };
  }
  const { scopes, rule, network, terminalTabId, projectCwd } = egressHost;
  const isTerminal = terminalTabId !== undefined;
  // Gives a list of one or none, so that spreading it leaves out a scope that the request does not
  // offer. The choice sent is allow-once for each button; how far it reaches travels only in
  // extras.egressScope.
  const grant = (choice: ApprovalOption['choice'], label: string, egressScope: EgressScope): ApprovalOption[] =>
    scopes.includes(egressScope)
      ? [{ choice, label: t(label), answer: { choice: 'allow-once', extras: { egressScope } } }]
      : [];
  const hasRule = rule !== undefined && rule !== null && !isTerminal;
  const options = [
    ...grant('allow-session', 'toolApprovalDialog.decisionAllowShell', 'tab'),
    ...grant('allow-session', 'toolApprovalDialog.allowSession', 'session'),
    ...grant('allow-project', 'toolApprovalDialog.allowProject', 'project'),
    ...grant('allow-everywhere', 'toolApprovalDialog.allowEverywhere', 'always'),
  ];
  if (hasRule) {
    const answer = ruleAnswer({ action: 'deny', scope: 'always' });
    options.push({
      choice: 'deny-always',
      label: t('toolApprovalDialog.denyAlways'),
      covers: rule,
      isCode: true,
      answer,
    });
  }
  // The form asks for more than the buttons do: with 'project' in scopes but no projectCwd, the
  // project button still appears while the form leaves that scope out.
  const ruleScopes = [
    ...(sessionId !== undefined && scopes.includes('session') ? (['session'] as const) : []),
    ...(projectCwd !== undefined && scopes.includes('project') ? (['project'] as const) : []),
    ...(scopes.includes('always') ? (['always'] as const) : []),
  ];
  // Tab and session grants do not count as lasting, so a request with only those gets a reason why
  // nothing longer is offered.
  const isLasting = scopes.includes('project') || scopes.includes('always');
  return {
    variant: 'network',
    options: homeFolderRefused ? options.map(onceInRefusedHome) : options,
    alwaysUnavailable: isLasting
      ? undefined
      : t(
          isTerminal
            ? 'toolApprovalDialog.networkRuleTerminal'
            : network === 'public'
              ? 'toolApprovalDialog.networkScopeNotOffered'
              : 'toolApprovalDialog.networkLocalScopeNotOffered',
        ),
    ruleForm: hasRule && ruleScopes.length > 0 ? { pattern: rule, scopes: ruleScopes } : undefined,
  };
}

/** What cannot be kept is allowed for now, and the user hears of it. */
function onceInRefusedHome(option: ApprovalOption): ApprovalOption {
  // A project or always grant keeps its label and choice but is sent as 'once' and marked as a
  // fallback. Tab, session and deny options come back as they are.
  const scope = option.answer.extras?.egressScope;
  if (scope !== 'project' && scope !== 'always') return option;
  return { ...option, answer: { choice: 'allow-once', extras: { egressScope: 'once' }, isFallback: true } };
}
