/*
 * Asks whether a command or a terminal may connect to a host and port. The options are derived
 * from the request, and each answer, from a button, the menu or the rule form, is committed
 * through one shared hook that also reports saving, errors and warnings. Answers that save a rule
 * are adjusted first, so that the waiting connection is let through by a scope of its own. A
 * request without a target can only be denied.
 */
import { useMemo, useState } from 'react';
import { toolDisplayName } from '../chat/transcript/tools/tool-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Icon } from '../kit/icon.tsx';
import { type PlannedAnswer, ruleAnswer } from './approval-options.ts';
import { CardBody } from './card-body.tsx';
import { egressOptions } from './egress-options.ts';
import { RuleForm } from './rule-form.tsx';
import type { ApprovalCardProps } from './tool-approval-panel.tsx';
import { useCardAnswer } from './use-card-answer.ts';

/** A rule is for later connections: this one is allowed by its own answer. */
const onceBeside = (answer: PlannedAnswer): PlannedAnswer =>
  answer.save && answer.choice === 'allow-once' ? { ...answer, extras: { egressScope: 'once' } } : answer;

/** A command or a terminal wants to reach an address. */
export function EgressApprovalCard({
  request,
  conversationLabel,
  interactionLocked = false,
  onDecide,
}: ApprovalCardProps) {
  const { t } = useI18n();
  const [isWritingRule, setWritingRule] = useState(false);
  const answer = useCardAnswer(request, interactionLocked, onDecide);
  // Derived again when the request or the language changes, not on each render, such as when the
  // rule form opens.
  const options = useMemo(() => egressOptions(request, t), [request, t]);
  const { egressHost } = request;
  // The outside lock is named before the card's own saving. Either one disables the row, the keys
  // and the rule form's controls.
  const lockedReason = interactionLocked
    ? t('toolApprovalDialog.locked')
    : answer.saving
      ? t('toolApprovalDialog.saving')
      : undefined;
  const attributes = {
    'data-testid': 'egress-approval-card',
    'data-approval-request-id': request.id,
    ...(egressHost && { 'data-egress-host': egressHost.host, 'data-egress-port': egressHost.port }),
  };
  // Shared by the normal and the invalid card. onAllow is left out on purpose of the second:
  // without it the row draws no allowing buttons and no menu.
  const shared = {
    options,
    requireExplicit: request.requireExplicit === true,
    hasShortcuts: true,
    isHighRisk: egressHost?.network !== 'public',
    lockedReason,
    // Denying carries no scope and saves no rule.
    onDeny: () => answer.commit({ choice: 'deny-once' }),
    // A menu answer that saves a rule with 'allow-once' gets the extras { egressScope: 'once' },
    // which replace any it had. Other answers pass through unchanged.
    onChoose: (option: { answer: PlannedAnswer }) => answer.commit(onceBeside(option.answer)),
  };
  // Stands below the hooks, since React needs them to run in the same order on each render. With
  // no host, isHighRisk is true as well, because undefined is not 'public'.
  if (!egressHost) {
    return (
      <CardBody {...shared} attributes={{ ...attributes, role: 'alert' }}>
        <p className="text-ui">{t('egressApprovalCard.invalid')}</p>
      </CardBody>
    );
  }
  // An IPv6 host is bracketed where the target is shown, so its colons can't be confused with the
  // port's: '::1' and 443 become '[::1]:443', while 'example.com' gives 'example.com:443'.
  const { host, port, network, scopes, terminalTabId } = egressHost;
  const isTerminal = terminalTabId !== undefined;
  // Decides whether to show the hint on revoking, which has a point only if an answer can outlast
  // this conversation.
  const isLasting = scopes.includes('project') || scopes.includes('always');
  return (
    <CardBody
      {...shared}
      attributes={attributes}
      error={answer.error}
      errorTestId="egress-approval-save-error"
      warning={answer.warning}
      warningTestId="egress-approval-save-warning"
      onAllow={() => answer.commit({ choice: 'allow-once', extras: { egressScope: 'once' } })}
      onEditRule={() => setWritingRule(true)}
    >
      <p className="text-ui">
        {isTerminal
          ? t('egressApprovalCard.terminalBody')
          : t('egressApprovalCard.body', { tool: toolDisplayName(request.toolName, request.args, t) })}
      </p>
      <p
        data-testid="egress-approval-target"
        className="rounded-code bg-code-bg px-2 py-1.5 font-mono text-read wrap-anywhere"
      >
        {`${host.includes(':') ? `[${host}]` : host}:${port}`}
      </p>
      <NetworkWarning network={network} isTerminal={isTerminal} />
      {conversationLabel && (
        <p className="text-meta text-muted-foreground">
          {t('egressApprovalCard.conversation', { conversation: conversationLabel })}
        </p>
      )}
      {isWritingRule && options.ruleForm && (
        <RuleForm
          {...options.ruleForm}
          disabled={lockedReason !== undefined}
          onSave={(rule) => answer.commit(onceBeside(ruleAnswer(rule)))}
          onCancel={() => setWritingRule(false)}
        />
      )}
      {isLasting && (
        <p className="text-meta text-muted-foreground">
          {isTerminal ? t('egressApprovalCard.revokeHintTerminal') : t('egressApprovalCard.revokeHint')}
        </p>
      )}
    </CardBody>
  );
}

/**
 * Stays silent for a public address. Any other value than 'local' falls to the unverified warning,
 * so a kind that is added later warns instead of passing unnoticed.
 */
function NetworkWarning({ network, isTerminal }: { network: string; isTerminal: boolean }) {
  const { t } = useI18n();
  if (network === 'public') return null;
  const isLocal = network === 'local';
  // Each pair holds the text for a command first and for a terminal second; isTerminal picks the
  // index below.
  const texts = isLocal
    ? [t('egressApprovalCard.localWarning'), t('egressApprovalCard.localWarningShell')]
    : [t('egressApprovalCard.unverifiedWarning'), t('egressApprovalCard.unverifiedWarningShell')];
  return (
    <p
      data-testid={isLocal ? 'egress-approval-local-warning' : 'egress-approval-unverified-warning'}
      className="flex items-start gap-2 text-ui"
    >
      <Icon name="warning" className="mt-0.5 text-warning" />
      {texts[isTerminal ? 1 : 0]}
    </p>
  );
}
