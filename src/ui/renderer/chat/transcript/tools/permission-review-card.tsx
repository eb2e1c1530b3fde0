/*
 * Draws the outcome of a permission review, either as a card of its own or as a small mark inside
 * a tool's row. The entry's status and risk level pass through two pure functions, one for the
 * wording and one for the icon and colour, and both layouts show their results. The standalone
 * card goes on to tell the tool, where it came from and a purpose; the attached mark keeps the
 * reason in its tooltip and description instead. Nothing here holds state, so a changed entry
 * shows on the next render.
 */
import type { Translate } from '../../../../../i18n/runtime.ts';
import { isRecord } from '../../../../../shared/is-record.ts';
import type { PermissionReviewEntry } from '../../../../../shared/transcript-entries.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon, type IconName } from '../../../kit/icon.tsx';

/**
 * The switch has no default, so the return type makes the compiler object when a new status is
 * added without a text.
 */
export function permissionReviewStatusText({ status, verdictLevel }: PermissionReviewEntry, t: Translate): string {
  switch (status) {
    case 'reviewing':
      return t('permissionReviewStatusCard.reviewing');
    case 'auto_approved':
      return t('permissionReviewStatusCard.autoApproved');
    case 'failed':
      return t('permissionReviewStatusCard.failed');
    case 'needs_approval':
      return t('permissionReviewStatusCard.approvalRequired', { level: levelText(verdictLevel, t) });
  }
}

/**
 * Fills the `level` slot of the approval text. A review can come back without a level, and then
 * the slot says that it is finished: `needs_approval` alone reads "Approval needed · reviewed",
 * with `high` it reads "Approval needed · high risk".
 */
function levelText(level: PermissionReviewEntry['verdictLevel'], t: Translate): string {
  switch (level) {
    case 'high':
      return t('permissionReviewStatusCard.riskHigh');
    case 'medium':
      return t('permissionReviewStatusCard.riskMedium');
    case 'low':
      return t('permissionReviewStatusCard.riskLow');
    case undefined:
      return t('permissionReviewStatusCard.reviewComplete');
  }
}

function sourceText(source: string | undefined, t: Translate): string {
  if (source === 'plugin') return t('permissionReviewStatusCard.sourcePlugin');
  if (source === 'mcp') return 'MCP';
  if (source === 'builtin') return t('permissionReviewStatusCard.sourceBuiltin');
  return t('permissionReviewStatusCard.sourceUnknown');
}

function statusLook({ status, verdictLevel }: PermissionReviewEntry): [IconName, string] {
  if (status === 'reviewing') return ['shield', 'text-muted-foreground'];
  if (status === 'auto_approved') return ['shieldCheck', 'text-success'];
  // A failed review is red at any level. A needed approval turns red at `high` and stays in the
  // warning colour for `medium`, `low` or no level.
  return ['shieldAlert', status === 'failed' || verdictLevel === 'high' ? 'text-destructive' : 'text-warning'];
}

/** Only a purpose that the reviewer was sure of is worth reading. */
function sufficientPurpose(purpose: unknown): string | undefined {
  if (!isRecord(purpose) || purpose.confidence !== 'sufficient') return undefined;
  return typeof purpose.text === 'string' ? purpose.text : undefined;
}

interface PermissionReviewStatusCardProps {
  entry: PermissionReviewEntry;
  variant?: 'standalone' | 'attached';
  /** The call has ended: that it was asked about is a mark beside it, no longer news. */
  isOver?: boolean;
}

export function PermissionReviewStatusCard({
  entry,
  variant = 'standalone',
  isOver = false,
}: PermissionReviewStatusCardProps) {
  const { t } = useI18n();
  const [icon, colour] = statusLook(entry);
  const text = permissionReviewStatusText(entry, t);
  const marks = {
    'data-testid': 'permission-review-status-card',
    'data-status': entry.status,
    'data-variant': variant,
  };
  if (variant === 'attached') {
    const { reason } = entry;
    // The mark takes focus when there is a reason, so that the keyboard can reach it. Once the
    // call is over its text is hidden from sight, so the tooltip takes it in above the reason.
    return (
      <span
        {...marks}
        tabIndex={reason ? 0 : undefined}
        title={isOver ? [text, reason].filter(Boolean).join('\n') : reason}
        aria-description={reason}
        className="inline-flex min-w-0 items-center gap-1 rounded-code text-meta text-muted-foreground"
      >
        <Icon name={icon} className={cn('size-3.5!', colour)} />
        <span className={cn('truncate @max-[26rem]:sr-only', isOver && 'sr-only')}>{text}</span>
      </span>
    );
  }
  const purpose = sufficientPurpose(entry.approvalPurpose);
  return (
    <div {...marks} className="flex w-full gap-2 rounded-card border border-border-subtle px-3 py-2 text-ui">
      <Icon name={icon} className={cn('mt-0.5', colour)} />
      <div className="min-w-0">
        <p className="font-semibold">{text}</p>
        <p className="truncate text-meta text-muted-foreground">
          {entry.toolName} · {sourceText(entry.source, t)}
        </p>
        {purpose && (
          <p className="text-pretty text-muted-foreground">
            {t('permissionReviewStatusCard.purposeLabel')} {purpose}
          </p>
        )}
      </div>
    </div>
  );
}
