/**
 * Gives the reason why a shortcut cannot be changed on the shortcuts page. Some keys are simply
 * fixed, others follow another binding such as copy, paste or the command menu, and the global one
 * is set separately.
 */
export default {
  'shortcutsTab.readOnly.devOnly': 'Available in development builds only.',
  'shortcutsTab.readOnly.copyKey': 'Shares the copy key, which stays the same everywhere.',
  'shortcutsTab.readOnly.zoom': 'Zoom keys are fixed.',
  'shortcutsTab.readOnly.system': 'These keys are fixed by the system.',
  'shortcutsTab.readOnly.composer': 'Typing keys of the composer are fixed.',
  'shortcutsTab.readOnly.layeredPalette': 'Follows the keys of the command menu.',
  'shortcutsTab.readOnly.plainPaste': 'Shares the paste key, which stays the same everywhere.',
  'shortcutsTab.readOnly.lists': 'Keys inside lists are fixed.',
  'shortcutsTab.readOnly.approval': 'Keys that answer a request are fixed.',
  'shortcutsTab.readOnly.global': 'Set separately, because it works outside Qor too.',
};
