/**
 * Supplies short phrases that name the action an approval is about. The file and scope phrases
 * have a {target} slot, so a target of "config" gives "Write config file", while the broader kinds
 * stand without one. A translation has to keep {target} as spelled.
 */
export default {
  'approvalAction.writeFile': 'Write {target} file',
  'approvalAction.editFile': 'Edit {target} file',
  'approvalAction.readFile': 'Read {target} file',
  'approvalAction.outsideDirectory': 'Read {target} outside scope',
  'approvalAction.outsideDirectoryWrite': 'Write {target} outside scope',
  'approvalAction.read': 'Read data',
  'approvalAction.write': 'Change data',
  'approvalAction.network': 'Transfer network data',
  'approvalAction.shell': 'Run a system command',
  'approvalAction.meta': 'Change app or agent state',
};
