/*
 * Changes the permission mode in a fixed order: settle who vouches for the command, apply the
 * limits for external callers, ask the user if nobody vouches, write the audit entry, and only
 * then touch the manager. Each refusal on the way returns `ok: false` with the mode as it was. A
 * home folder that refuses the write still gets the mode, but for this run only.
 */
import { randomUUID } from 'node:crypto';
import { t } from '../../../i18n/runtime.ts';
import { errorMessageOf } from '../../../shared/error-message.ts';
import { isExternalOrigin } from '../../../shared/external-origin.ts';
import {
  HOME_FOLDER_REFUSED_NOTICE,
  PERMISSION_MODES,
  type PermissionMode,
} from '../../../shared/permission-vocabulary.ts';
import { QorHomeConfigurationRefusedWriteError } from '../../home/home-errors.ts';
import type { AuditLogger } from '../audit/audit-logger.ts';
import type { ApprovalDecision, ApprovalRequest } from '../contracts.ts';

// How much runs without a question is changed by the user alone, and written down before it holds.

export interface PermissionModeCommand {
  readonly mode: PermissionMode;
  readonly durable: boolean;
}

/** Who vouches that the user themselves asked for the change. */
export interface ApprovalBypass {
  readonly source: string;
  readonly trustOrigin: string;
  readonly explicitUserAction?: boolean;
}

export interface PermissionModeChangeNeeds {
  readonly permissionManager: {
    getMode(): PermissionMode;
    setMode(mode: PermissionMode): void;
    setModePersist(mode: PermissionMode): Promise<unknown>;
  };
  readonly approvalGate?: { requestAndWait(request: ApprovalRequest): Promise<ApprovalDecision> } | undefined;
  readonly auditLogger?: Pick<AuditLogger, 'isPermissionAuditChainReady' | 'appendPermissionAuditEntry'> | undefined;
  readonly approvalBypass?: ApprovalBypass | undefined;
}

export type PermissionModeChange =
  | {
      readonly ok: true;
      readonly previous: PermissionMode;
      readonly mode: PermissionMode;
      /**
       * What was reached, not what was asked: it is false when the home folder refused to store
       * the mode.
       */
      readonly durable: boolean;
      readonly notice?: typeof HOME_FOLDER_REFUSED_NOTICE;
    }
  | { readonly ok: false; readonly error: string; readonly message: string };

const KEYBOARD_SOURCES = ['settings-ui', 'builtin-slash'];
const EXTERNAL_SOURCE = 'local-api-approval';

/**
 * Source and origin must fit together. 'settings-ui' with 'user-keyboard' passes, but
 * 'settings-ui' with 'cli' gives undefined, and the command is then treated as if nobody vouched
 * for it. The result is a new object with only the checked fields.
 */
export function resolvePermissionModeApprovalBypass(bypass: ApprovalBypass | undefined): ApprovalBypass | undefined {
  if (bypass?.explicitUserAction !== true) return undefined;
  const { source, trustOrigin } = bypass;
  const isVouchedFor =
    (KEYBOARD_SOURCES.includes(source) && trustOrigin === 'user-keyboard') ||
    (source === EXTERNAL_SOURCE && isExternalOrigin(trustOrigin));
  return isVouchedFor ? { source, trustOrigin, explicitUserAction: true } : undefined;
}

/**
 * Looks at the source alone. `applyPermissionModeCommand` passes the resolved bypass, whose origin
 * has been checked by then.
 */
export const isExternalApprovalBypass = (bypass: ApprovalBypass | undefined): boolean =>
  bypass?.source === EXTERNAL_SOURCE;

const refused = (error: string, key: string, vars?: Record<string, string>): PermissionModeChange => ({
  ok: false,
  error,
  message: t(`be_permissionModeApply.${key}`, vars),
});

export async function applyPermissionModeCommand(
  { mode, durable }: PermissionModeCommand,
  needs: PermissionModeChangeNeeds,
): Promise<PermissionModeChange> {
  const { permissionManager: manager, auditLogger } = needs;
  const previous = manager.getMode();
  const bypass = resolvePermissionModeApprovalBypass(needs.approvalBypass);
  // These limits hold even though the caller is vouched for: no 'allow' at all, and nothing that
  // outlasts the run.
  if (isExternalApprovalBypass(bypass)) {
    if (mode === 'allow') return refused('external-mode-forbidden', 'externalModeForbidden', { mode });
    if (durable) return refused('external-durable-forbidden', 'externalDurableForbidden');
  }
  // A change for this run to a mode that isn't looser needs no question. A lasting one does,
  // whichever way it goes, unless somebody vouches for it.
  if (!bypass && (durable || isLooser(mode, previous))) {
    const refusal = await askForChange({ mode, durable }, previous, needs.approvalGate);
    if (refusal) return refusal;
  }

  if (auditLogger) {
    if (!auditLogger.isPermissionAuditChainReady()) {
      return refused('permission-audit-not-ready', 'auditChainNotReady');
    }
    try {
      // Awaited before the manager is touched, so a failed write returns with the old mode still
      // in force. `durable` here is what was asked for.
      await auditLogger.appendPermissionAuditEntry({
        decision: 'mode_change',
        auditId: randomUUID(),
        ts: new Date().toISOString(),
        trustOrigin: bypass?.trustOrigin ?? 'user-keyboard',
        fromMode: previous,
        toMode: mode,
        durable,
        ...(bypass && { confirmationSource: bypass.source }),
      });
    } catch (error) {
      return refused('permission-audit-write-failed', 'auditWriteFailed', { message: errorMessageOf(error) });
    }
  }

  if (!durable) manager.setMode(mode);
  else {
    try {
      await manager.setModePersist(mode);
    } catch (error) {
      // Only a refusing home folder leads to the fallback; any other error goes on to the caller
      // and the mode isn't set here.
      if (!(error instanceof QorHomeConfigurationRefusedWriteError)) throw error;
      manager.setMode(mode);
      return { ok: true, previous, mode, durable: false, notice: HOME_FOLDER_REFUSED_NOTICE };
    }
  }
  return { ok: true, previous, mode, durable };
}

/**
 * The order of `PERMISSION_MODES` carries the meaning: a later place is looser. Reordering that
 * list changes which commands lead to a question.
 */
const isLooser = (mode: PermissionMode, than: PermissionMode) =>
  PERMISSION_MODES.indexOf(mode) > PERMISSION_MODES.indexOf(than);

/**
 * Undefined means consent; anything else is the refusal that the caller returns as it is. A
 * missing gate counts as a refusal.
 */
async function askForChange(
  { mode, durable }: PermissionModeCommand,
  previous: PermissionMode,
  gate: PermissionModeChangeNeeds['approvalGate'],
): Promise<PermissionModeChange | undefined> {
  if (!gate) return refused('approval-gate-unavailable', 'approvalGateUnavailable');
  const { choice } = await gate.requestAndWait({
    id: randomUUID(),
    category: 'tool',
    toolName: '/permission mode',
    toolCategory: 'meta',
    args: { fromMode: previous, toMode: mode, durable },
    reason: t('be_permissionModeApply.approvalReason', { mode }),
    source: 'builtin',
    createdAt: Date.now(),
    trustOrigin: 'user-keyboard',
  });
  // Any choice that begins with 'allow' is consent to this one change, whatever its scope. All
  // others, a denial at the deadline included, refuse it.
  return choice.startsWith('allow') ? undefined : refused('durable-mode-denied', 'durableModeDenied');
}
