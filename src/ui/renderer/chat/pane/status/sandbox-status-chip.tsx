/*
 * Turns the sandbox report into at most two warning chips: one for commands that run without the
 * sandbox, one for extensions whose sandbox is not ready. Both are derived anew on each render
 * from the props, and nothing is stored. A failed query replaces both with its own warning and, if
 * the parent passes a handler, a retry button.
 */
import type { SandboxStatusReport } from '../../../../../contract/types/permissions.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Icon } from '../../../kit/icon.tsx';

interface SandboxStatusChipProps {
  capability: SandboxStatusReport | undefined;
  statusQueryFailed: boolean;
  onRetry?: () => void;
}

/** Warns while commands of agents run without the sandbox. Where all is well it says nothing. */
export function SandboxStatusChip({ capability, statusQueryFailed, onRetry }: SandboxStatusChipProps) {
  const { t } = useI18n();
  // The failure wins over any report still at hand, and readiness below is dropped for the same
  // case, so a stale report is not shown beside it.
  const warning = statusQueryFailed
    ? { testId: 'sandbox-status-query-failed', text: t('sandboxStatus.queryFailed') }
    : capability && offWarning(capability, t);
  const readiness = statusQueryFailed ? undefined : extensionProblem(capability);
  return (
    <>
      {warning && <WarningChip {...warning} />}
      {readiness && (
        <WarningChip
          testId="sandbox-extension-status"
          text={t(readiness === 'checking' ? 'sandboxStatus.extensionChecking' : 'sandboxStatus.extensionUnavailable', {
            readiness,
          })}
          readiness={readiness}
        />
      )}
      {statusQueryFailed && onRetry && (
        <Button variant="link" size="sm" className="h-6! px-1! text-meta! underline" onClick={onRetry}>
          {t('sandboxStatus.retry')}
        </Button>
      )}
    </>
  );
}

interface WarningChipProps {
  testId: string;
  text: string;
  /**
   * Ends up as a data attribute, which React leaves out when the value is undefined.
   */
  readiness?: string;
}

function WarningChip({ testId, text, readiness }: WarningChipProps) {
  return (
    <span data-testid={testId} data-readiness={readiness} title={text} className="flex min-w-0 items-center gap-1 px-1">
      <Icon name="shieldAlert" className="size-3.5! text-warning" />
      <span className="truncate">{text}</span>
    </span>
  );
}

const REASONS: Readonly<Record<string, string>> = {
  'platform-unsupported': 'sandboxStatus.unsupported',
  'disabled-by-setting': 'sandboxStatus.disabled',
  'windows-partial-shell-acl-unsafe': 'sandboxStatus.shellUnavailable',
  'active-sandbox-not-shell-contained': 'sandboxStatus.shellUnavailable',
};

/**
 * Gives the props of the chip, or undefined where there is nothing to warn about.
 */
function offWarning(
  { shell, shellExecutionPlan: plan, windowsSubstrate: windows }: SandboxStatusReport,
  t: ReturnType<typeof useI18n>['t'],
) {
  if (!plan || plan.sandboxed || shell.state === 'unknown') return undefined; // the host has just started
  // Checking is told apart from off only if the plan asks for a sandbox. With requestedSandbox
  // false the chip says off at once, even while mxc is still checking.
  const isChecking =
    plan.requestedSandbox && windows?.shellLocalNetworkAccess === true && windows.mxc?.state === 'checking';
  if (isChecking) return { testId: 'sandbox-checking-status', text: t('sandboxStatus.checking') };
  // A plan without a reason and a reason without an entry in REASONS both fall back to the general
  // text.
  const reason = t(REASONS[plan.fallbackReason ?? ''] ?? 'sandboxStatus.unavailable');
  return { testId: 'sandbox-off-status', text: t('sandboxStatus.off', { reason }) };
}

function extensionProblem(capability: SandboxStatusReport | undefined): string | undefined {
  const plan = capability?.windowsSubstrate?.extensionPlan;
  // For the backend 'mxc', 'checking' is returned and gets its own text, and other values get the
  // unavailable text. 'ready', 'off', another backend or a missing plan give undefined and so no
  // chip.
  const isProblem = plan?.requestedBackend === 'mxc' && plan.readiness !== 'ready' && plan.readiness !== 'off';
  return isProblem ? plan.readiness : undefined;
}
