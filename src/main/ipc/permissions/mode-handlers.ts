/*
 * Tells the permission mode and changes it. A change needs a known mode and then a manager, and
 * goes to the shared mode command together with the mark that the user chose it in a window; a
 * refusal from there is handed back unchanged.
 */
import { PERMISSIONS } from '../../../shared/ipc-channels.ts';
import { isPermissionMode } from '../../../shared/permission-vocabulary.ts';
import { applyPermissionModeCommand } from '../../permissions/approval/permission-mode-change.ts';
import type { PermissionsDomainContext } from './permissions-context.ts';

/** The user chose it in a window, which is their answer: no card asks again. */
const CHOSEN_IN_WINDOW = { source: 'settings-ui', trustOrigin: 'user-keyboard', explicitUserAction: true };

export function registerModeHandlers({
  handle,
  permissionManager,
  approvalGate,
  auditLogger,
}: PermissionsDomainContext): void {
  // Without a manager this still answers, with "unknown", while setting a mode then fails.
  handle(PERMISSIONS.getMode, {}, () => ({ mode: permissionManager?.getMode() ?? 'unknown' }));

  handle(PERMISSIONS.setMode, { intent: 'payload', auditIntent: true }, async (_sender, { mode }) => {
    if (!isPermissionMode(mode)) return { ok: false, error: 'invalid-mode' };
    if (!permissionManager) return { ok: false, error: 'no-permission-manager' };
    const change = await applyPermissionModeCommand(
      { mode, durable: true },
      { permissionManager, approvalGate, auditLogger, approvalBypass: CHOSEN_IN_WINDOW },
    );
    if (!change.ok) return change;
    return { ok: true, mode: change.mode, ...(change.notice && { notice: change.notice }) };
  });
}
