/*
 * Arranges the status parts in two groups that wrap when the row gets narrow. State comes in
 * through statusRow and reasoning, and the slots arrive as finished nodes, so the row itself keeps
 * nothing and hands each part its values and callbacks. Its one larger choice is on the right:
 * without a connected provider a setup button takes the place of the speed picker and the model
 * chip.
 */
import type { ReactNode } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';
import { lacksProvider } from './active-chat-model.ts';
import { ModelChip } from './model-chip.tsx';
import { PermissionQuickPicker } from './permission-quick-picker.tsx';
import { PlanSpeedPicker } from './plan-speed-picker.tsx';
import type { ReasoningControl } from './reasoning-control.ts';
import { SandboxStatusChip } from './sandbox-status-chip.tsx';
import { modelOf, type StatusData } from './use-status-bar-vendor.ts';

export interface InputStatusRowProps {
  statusRow: StatusData;
  ringSlot: ReactNode;
  tasksSlot: ReactNode;
  goalSlot: ReactNode;
  /** What features add, on either side. */
  startSlot?: ReactNode;
  endSlot?: ReactNode;
  /**
   * The model chip gets this whole, for its range, and also in parts, for its switch and gauge.
   */
  reasoning: ReasoningControl;
  onOpenModelSettings: () => void;
  /**
   * Left out, the permission picker shows no entry that leads to further permissions.
   */
  onOpenPermissions?: () => void;
  /**
   * Left out, the count of pending approvals is plain text and cannot be clicked.
   */
  onOpenApprovalQueue?: () => void;
}

/** Under the composer: how the conversation stands on the left, who works in it and what they may do on the right. */
export function InputStatusRow(props: InputStatusRowProps) {
  const { statusRow, ringSlot, tasksSlot, goalSlot, reasoning, onOpenModelSettings, onOpenPermissions } = props;
  const { t } = useI18n();
  // activeChatModel is undefined until it is known. That does not count as a missing provider, so
  // the model chip shows meanwhile and the setup button waits for a definite "none". Of
  // billingRoute only its presence matters here: it decides whether the chip gets the subscription
  // text.
  const { vendorModel, activeChatModel, billingRoute, pendingApprovals, permissionMode } = statusRow;
  return (
    <div
      data-testid="iab-status-row"
      className="flex min-h-8 flex-wrap items-center justify-between gap-x-3 px-1 text-meta text-muted-foreground"
    >
      <span className="flex min-w-0 flex-[1_1_auto] items-center gap-1">
        <span data-testid="iab-status-ring">{ringSlot}</span>
        {tasksSlot}
        {goalSlot}
        {props.startSlot}
        <SandboxStatusChip
          capability={statusRow.sandboxCapability}
          statusQueryFailed={statusRow.sandboxStatusQueryFailed}
          onRetry={statusRow.refreshSandboxStatus}
        />
      </span>
      <span className="ml-auto flex min-w-0 items-center gap-1">
        {props.endSlot}
        {pendingApprovals > 0 && (
          <>
            <DeniedCalls count={pendingApprovals} onOpen={props.onOpenApprovalQueue} />
            <Dot />
          </>
        )}
        <PermissionQuickPicker permissionMode={permissionMode} onOpenPermissions={onOpenPermissions} />
        <Dot />
        {lacksProvider(activeChatModel) ? (
          <button
            type="button"
            data-testid="iab-status-model-setup"
            data-tour-anchor="model-picker"
            onClick={onOpenModelSettings}
            className="h-6 rounded-control px-1 text-foreground underline underline-offset-3 hover:bg-accent/60"
          >
            {t('bottomActionRow.setUpProvider')}
          </button>
        ) : (
          <>
            <PlanSpeedPicker llm={statusRow.settings.llm} />
            <ModelChip
              vendorModel={vendorModel}
              displayModel={modelOf(vendorModel)}
              billing={billingRoute && t('bottomActionRow.billingSubscription')}
              enableThinkingChat={reasoning.enabled}
              reasoningAvailable={reasoning.available}
              onToggleThinking={reasoning.toggle}
              reasoning={reasoning}
              onOpenModelSettings={onOpenModelSettings}
            />
          </>
        )}
      </span>
    </div>
  );
}

/**
 * Hidden from screen readers, as it only parts neighbours for the eye. The one after the pending
 * count is rendered together with it, so no dot stands alone when the count is zero.
 */
const Dot = () => <span aria-hidden="true">·</span>;

/**
 * Rendered only for a count above zero. The badge is built once and then shown bare or inside a
 * button, depending on whether there is a place to open.
 */
function DeniedCalls({ count, onOpen }: { count: number; onOpen: (() => void) | undefined }) {
  const { t } = useI18n();
  const badge = (
    <span data-testid="permission-pending-badge" className="flex items-center gap-1 text-foreground">
      <Icon name="shieldAlert" className="size-3.5! text-warning" />
      {t('permissionModeBadge.queueLabelCount', { count })}
    </span>
  );
  // Both forms carry the same outer test id, so a lookup finds the count whether or not it can be
  // clicked.
  if (!onOpen) return <span data-testid="iab-status-pending">{badge}</span>;
  const pendingText = t('permissionModeBadge.pendingTextCount', { count });
  return (
    <button
      type="button"
      data-testid="iab-status-pending"
      title={t('permissionModeBadge.queueButtonLabel', { pendingText })}
      onClick={onOpen}
      className="h-6 rounded-control px-1 hover:bg-accent/60"
    >
      {badge}
    </button>
  );
}
