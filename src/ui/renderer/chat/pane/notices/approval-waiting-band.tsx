import { useI18n } from '../../../i18n-provider.tsx';
import { Band } from './band.tsx';

export function ApprovalWaitingBand({ pendingApprovals }: { pendingApprovals: readonly { toolName: string }[] }) {
  const { t } = useI18n();
  if (pendingApprovals.length === 0) return null;
  const tools = [...new Set(pendingApprovals.map(({ toolName }) => toolName))].join(', ');
  return (
    <Band icon="shield" data-testid="approval-waiting-band" data-tool-names={tools}>
      {t('chatView.approvalWaitingBand', { tools })}
    </Band>
  );
}
