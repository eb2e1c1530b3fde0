/**
 * Reports trouble with the permission log at two levels. When logging is impossible, tools are
 * blocked until the folder is restored or moved and Qor restarts. When the old log is damaged or
 * gone, a new one has begun and work can go on; the damaged one is kept under {file}.
 */
export default {
  'be_permissionAudit.closedTitle': 'Agents cannot use tools',
  'be_permissionAudit.closedBody':
    'What they do could not be logged: {reason}. Restore {folder}, or move it away to begin a new log, then start Qor again.',
  'be_permissionAudit.restartedTitle': 'The log of permissions was damaged',
  'be_permissionAudit.restartedBody':
    'What was logged on {date} could not be verified, so a new log was begun. The old one was kept as {file} in the folder "audit" of Qor.',
  'be_permissionAudit.emptiedBody':
    'What was logged on {date} is gone, so a new log was begun. Somebody may have deleted it.',
};
