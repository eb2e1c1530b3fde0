/*
 * Puts together the card for one request: who asks, what is asked, and the ways to answer. The
 * options are derived from the request and handed to the card body, and the buttons as well as the
 * rule form answer through the same commit. An elicitation shows its fields in place of the facts
 * of the call, and its values go along with the permission.
 */
import { useMemo, useState } from 'react';
import { formatTrustOriginLabel } from '../../../i18n/trust-origin-label.ts';
import type { ApprovalCard } from '../../../shared/approval.ts';
import { resolveUserApprovalVerdict } from '../../../shared/permission-vocabulary.ts';
import { toolDisplayName } from '../chat/transcript/tools/tool-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Icon } from '../kit/icon.tsx';
import { approvalOptions, ruleAnswer } from './approval-options.ts';
import { ApprovalRow } from './approval-row.tsx';
import { sandboxApprovalRow, toolApprovalRows } from './approval-rows.ts';
import { CardBody } from './card-body.tsx';
import { ElicitationFields, useElicitation } from './elicitation-fields.tsx';
import { PermissionEvaluationContextPanel } from './evaluation-context-panel.tsx';
import { ReviewerSuggestionBand } from './reviewer-suggestion-band.tsx';
import type { ReviewerSuggestion } from './reviewer-suggestion.ts';
import { RuleForm } from './rule-form.tsx';
import { terminalApprovalWarnings, terminalTargetLine } from './terminal-warnings.ts';
import { type OnDecide, useCardAnswer } from './use-card-answer.ts';

export interface ApprovalCardProps {
  request: ApprovalCard;
  conversationLabel: string;
  interactionLocked?: boolean;
  onDecide: OnDecide;
}

export interface ToolApprovalPanelProps extends ApprovalCardProps {
  onOpenPermanentDeny?: (() => void) | undefined;
  proposedChoice?: string | null;
  reviewerSuggestion?: ReviewerSuggestion | null;
}

/** A call of a tool, a folder that it wants opened, or something that a server asks the user for. */
export function ToolApprovalPanel(props: ToolApprovalPanelProps) {
  const { request, interactionLocked = false, onDecide, reviewerSuggestion } = props;
  const { t } = useI18n();
  // Opening the form takes more than this flag: it is drawn only while the options also hold a
  // ruleForm.
  const [isWritingRule, setWritingRule] = useState(false);
  const answer = useCardAnswer(request, interactionLocked, onDecide);
  // Undefined for a request that is no elicitation. The hook is called regardless, because hooks
  // may not depend on a condition.
  const elicitation = useElicitation(request);
  // Worked out again only when request or t is another object, so a request changed in place would
  // keep its old options.
  const options = useMemo(() => approvalOptions(request, t), [request, t]);
  const isAboutOwnSurface = request.userOwnedSurface && !request.userOwnedSurfaceReviewFallback;
  const allow = () =>
    answer.commit({
      choice: 'allow-once',
      ...(elicitation?.content && { extras: { elicitationContent: elicitation.content } }),
      ...(isAboutOwnSurface && { extras: { userOwnedSurfaceChoice: 'ask' } }),
    });
  // A lock from outside is named before a running save. Whichever holds, a defined reason also
  // disables the elicitation fields and the rule form below.
  const lockedReason = interactionLocked
    ? t('toolApprovalDialog.locked')
    : answer.saving
      ? t('toolApprovalDialog.saving')
      : undefined;

  // A schema that cannot be read passes no onAllow, and no incomplete reason either, because the
  // user has nothing to complete. A readable schema with a field that does not fit passes the
  // reason instead. Denying is wired up in both cases.
  return (
    <CardBody
      attributes={{ 'data-testid': 'tool-approval-panel' }}
      options={options}
      requireExplicit={request.requireExplicit === true}
      hasShortcuts={request.kind !== 'out-of-allowed-dir'}
      isHighRisk={resolveUserApprovalVerdict(request) === 'high'}
      lockedReason={lockedReason}
      incompleteReason={
        elicitation && !elicitation.isUnsupported && !elicitation.isComplete
          ? t('toolApprovalDialog.completeRequiredChoices')
          : undefined
      }
      proposed={props.proposedChoice ?? null}
      onOpenPermanentDeny={props.onOpenPermanentDeny}
      error={answer.error}
      warning={answer.warning}
      onDeny={() => answer.commit({ choice: 'deny-once' })}
      onAllow={elicitation?.isUnsupported ? undefined : allow}
      onChoose={(option) => answer.commit(option.answer)}
      onEditRule={() => setWritingRule(true)}
    >
      <Asker {...props} />
      {elicitation ? (
        <ElicitationFields elicitation={elicitation} disabled={lockedReason !== undefined} />
      ) : (
        <CallFacts request={request} />
      )}
      {isWritingRule && options.ruleForm && (
        <RuleForm
          {...options.ruleForm}
          disabled={lockedReason !== undefined}
          onSave={(rule) => answer.commit(ruleAnswer(rule))}
          onCancel={() => setWritingRule(false)}
        />
      )}
      {reviewerSuggestion && <ReviewerSuggestionBand suggestion={reviewerSuggestion} />}
    </CardBody>
  );
}

/** Which tool it is, and for whom, where that is not the conversation itself. */
function Asker({ request, conversationLabel }: ToolApprovalPanelProps) {
  const { t } = useI18n();
  const { toolName, toolCategory, category, source = 'builtin', args, requestingAgentTitle, sourcePluginId } = request;
  // Built-in calls that read, write or run a shell leave out the tool's name, and a request
  // without a source counts as built-in.
  const isNamedByTitle = source === 'builtin' && ['read', 'write', 'shell'].includes(toolCategory);
  // Absent and empty parts are filtered out, so the separator stands only between texts that are
  // there. A built-in read with just a conversation label shows that label alone, and with no part
  // left the line is not drawn.
  const parts = [
    isNamedByTitle || category === 'agent-action' ? undefined : toolDisplayName(toolName, args, t),
    sourcePluginId,
    requestingAgentTitle && t('toolApprovalDialog.requestingAgent', { title: requestingAgentTitle }),
    conversationLabel && t('toolApprovalDialog.inConversation', { conversation: conversationLabel }),
  ].filter((part) => part);
  return parts.length === 0 ? null : <p className="text-meta text-muted-foreground">{parts.join(' · ')}</p>;
}

function CallFacts({ request }: { request: ApprovalCard }) {
  const { t } = useI18n();
  const rows = toolApprovalRows(request, formatTrustOriginLabel(request.trustOrigin), t);
  const sandbox = sandboxApprovalRow(request, t);
  // No shown terminal is passed, so the line names the terminal by its tabId.
  const target = terminalTargetLine(request, t);
  // The sandbox row goes in just before the last row: A, B, C with sandbox S become A, B, S, C. A
  // single row A gives S, A, and with no rows S stands alone. Warnings and rows are keyed by their
  // own text, so each must differ from its neighbours in the list.
  return (
    <>
      {terminalApprovalWarnings(request, t).map((warning) => (
        <p key={warning} className="flex items-start gap-2 text-ui">
          <Icon name="warning" className="mt-0.5 text-warning" />
          {warning}
        </p>
      ))}
      <dl className="flex flex-col gap-1.5">
        {[...rows.slice(0, -1), ...(sandbox ? [sandbox] : []), ...rows.slice(-1)].map((row) => (
          <ApprovalRow key={row.label} {...row} />
        ))}
      </dl>
      {target && <p className="text-ui wrap-anywhere">{target}</p>}
      <PermissionEvaluationContextPanel context={request.evaluationContext} />
    </>
  );
}
