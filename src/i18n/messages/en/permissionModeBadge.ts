/**
 * Names the permission modes, describes what each known one asks about, and labels the list of
 * denied requests. unknown has a name but no description. queueButtonLabel takes a finished text
 * as {pendingText}: with 3 denials, pendingTextCount gives "Recently denied: 3" and the button
 * reads "Recently denied: 3. Open the list".
 */
export default {
  'permissionModeBadge.mode.strict': 'Strict',
  'permissionModeBadge.mode.default': 'Ask',
  'permissionModeBadge.mode.auto': 'Auto',
  'permissionModeBadge.mode.allow': 'Allow all',
  'permissionModeBadge.mode.unknown': 'Unknown',
  'permissionModeBadge.description.strict': 'Asks before every change, also to files of the project.',
  'permissionModeBadge.description.default': 'Asks before anything that could do harm.',
  'permissionModeBadge.description.auto': 'A reviewer decides what is safe and asks you about the rest.',
  'permissionModeBadge.description.allow': 'Does everything without asking. For isolated work only.',
  'permissionModeBadge.queueLabelCount': '{count} denied',
  'permissionModeBadge.pendingTextCount': 'Recently denied: {count}',
  'permissionModeBadge.queueButtonLabel': '{pendingText}. Open the list',
};
