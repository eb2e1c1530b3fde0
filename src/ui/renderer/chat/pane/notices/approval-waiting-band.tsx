/*
 * Tells screen readers which tools wait for approval, and renders nothing when none do.
 */
import { useI18n } from '../../../i18n-provider.tsx';

/** Said, not shown: the card below asks the question itself. */
export function ApprovalWaitingBand({ pendingApprovals }: { pendingApprovals: readonly { toolName: string }[] }) {
  const { t } = useI18n();
  if (pendingApprovals.length === 0) return null;
  // The Set drops repeated names and keeps their first order: read, write, read gives "read,
  // write".
  const tools = [...new Set(pendingApprovals.map(({ toolName }) => toolName))].join(', ');
  return (
    <p role="status" data-testid="approval-waiting-band" data-tool-names={tools} className="sr-only">
      {t('chatView.approvalWaitingBand', { tools })}
    </p>
  );
}
