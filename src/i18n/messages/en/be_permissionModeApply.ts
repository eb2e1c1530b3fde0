/**
 * Explains why a change of permission mode was refused, and words the request to confirm one.
 * Requests from outside Qor are refused for certain modes and for lasting changes. Lasting changes
 * need a confirmation, and a log that cannot be written also leaves the mode as it was, so no
 * change goes unrecorded.
 */
export default {
  'be_permissionModeApply.externalModeForbidden': 'The mode "{mode}" can only be chosen in Qor itself.',
  'be_permissionModeApply.externalDurableForbidden':
    'A lasting change of the permission mode can only be made in Qor itself.',
  'be_permissionModeApply.approvalGateUnavailable': 'Nobody can confirm the change of the permission mode here.',
  'be_permissionModeApply.durableModeDenied': 'The permission mode was not changed: the change was not confirmed.',
  'be_permissionModeApply.auditChainNotReady':
    'The permission mode was not changed: the log of permissions cannot be written at the moment.',
  'be_permissionModeApply.auditWriteFailed':
    'The permission mode was not changed, because it could not be logged: {message}',
  'be_permissionModeApply.approvalReason': 'Change the permission mode to "{mode}"',
};
