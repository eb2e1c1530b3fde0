// Every keyboard shortcut of the application, in the order in which the settings list them. Menus, the window and the
// settings all read this table; `shortcuts/bindings.ts` says what a user may change.
export type ShortcutPlatform = 'darwin' | 'other';
/**
 * The same keys may occur in more than one scope: Enter is both composer.send and tree.open. An
 * accelerator alone therefore does not identify a row.
 */
export type ShortcutScope = 'app' | 'menu' | 'workspace' | 'composer' | 'lists' | 'system';
/**
 * Not implied by the scope: in the scope 'menu', menu.settings is handled by 'menu' but edit.copy
 * by 'os'.
 */
export type ShortcutHandler = 'renderer' | 'menu' | 'os';

/**
 * Id is a parameter so that each row can keep its exact id as a type, from which ShortcutId is
 * derived.
 */
export interface ShortcutDefinition<Id extends string = string> {
  readonly id: Id;
  readonly scope: ShortcutScope;
  readonly handledBy: ShortcutHandler;
  readonly labelKey: string;
  /**
   * Null means that the row has no keys of its own on that platform, as app.quit outside macOS.
   */
  readonly defaults: Readonly<Record<ShortcutPlatform, string | null>>;
  /**
   * Its presence is what locks a row: effectiveShortcutAccelerator then ignores any binding stored
   * for it. The reasonKey names the text that explains why.
   */
  readonly readOnly?: { readonly reasonKey: string };
  /**
   * The id of another row whose keys this one follows. Its own defaults are then not consulted.
   */
  readonly layeredOn?: string;
}

/**
 * What the user has changed, not the full table: an id missing from bindings uses its default.
 */
export interface ShortcutSettings {
  readonly bindings: Readonly<Record<string, string>>;
  /**
   * Kept apart from bindings because it counts only together with enabled; see
   * effectiveShortcutAccelerator.
   */
  readonly toggleWindow: string | null;
  /**
   * Applies to toggleWindow alone. Turning it off leaves the other shortcuts as they are.
   */
  readonly enabled: boolean;
}

/**
 * The inner object is frozen separately, since Object.freeze does not reach into members.
 */
export const DEFAULT_SHORTCUT_SETTINGS: ShortcutSettings = Object.freeze({
  bindings: Object.freeze({}),
  toggleWindow: null,
  enabled: false,
});

export function shortcutPlatform(isDarwin: boolean): ShortcutPlatform {
  return isDarwin ? 'darwin' : 'other';
}

// One accelerator means the same on every platform; a pair is that of macOS and that of the others.
type Keys = string | null | readonly [darwin: string | null, other: string | null];

/**
 * Builds one row from a compact notation. The const type parameter keeps 'app.search' as that
 * literal instead of widening it to string; without it ShortcutId would accept any text.
 */
function define<const Id extends string>(
  id: Id,
  scope: ShortcutScope,
  handledBy: ShortcutHandler,
  keys: Keys,
  labelKey: string,
  fixed: { readOnly?: string; layeredOn?: string } = {},
): ShortcutDefinition<Id> {
  // The extra check for keys is needed because typeof null is 'object' too, and null cannot be
  // destructured as a pair. So 'Enter' becomes ['Enter', 'Enter'], null becomes [null, null], and
  // ['Control+C', null] is used as it stands.
  const [darwin, other] = typeof keys === 'object' && keys ? keys : [keys, keys];
  // Spreading undefined adds nothing, so a row without readOnly or layeredOn lacks the member
  // altogether.
  return {
    id,
    scope,
    handledBy,
    labelKey,
    defaults: { darwin, other },
    ...(fixed.readOnly && { readOnly: { reasonKey: fixed.readOnly } }),
    ...(fixed.layeredOn && { layeredOn: fixed.layeredOn }),
  };
}

/**
 * Reasons that several rows share. Giving one of them to define does more than choose a text: it
 * makes the row read-only.
 */
const COPY_KEY = 'shortcutsTab.readOnly.copyKey';
const ZOOM = 'shortcutsTab.readOnly.zoom';
const SYSTEM = 'shortcutsTab.readOnly.system';
const COMPOSER = 'shortcutsTab.readOnly.composer';
const LISTS = 'shortcutsTab.readOnly.lists';
const APPROVAL = 'shortcutsTab.readOnly.approval';

// prettier-ignore
export const SHORTCUT_DEFINITIONS = [
  define('app.commandPalette', 'app', 'renderer', 'CommandOrControl+K', 'shortcuts.label.commandPalette'),
  define('app.search', 'app', 'renderer', 'CommandOrControl+F', 'shortcuts.label.search'),
  define('app.viewBack', 'app', 'renderer', ['CommandOrControl+[', 'Alt+Left'], 'shortcuts.label.viewBack'),
  define('app.viewForward', 'app', 'renderer', ['CommandOrControl+]', 'Alt+Right'], 'shortcuts.label.viewForward'),
  define('project.openHome', 'app', 'renderer', 'CommandOrControl+0', 'mainToolbar.projectHome'),
  define('sidebar.toggleVisibility', 'app', 'renderer', 'CommandOrControl+Shift+B', 'mainToolbar.toggleSidebar'),
  define('pane.moveLeft', 'app', 'renderer', 'CommandOrControl+Alt+Shift+Left', 'mainPanels.command.moveLeft'),
  define('pane.moveRight', 'app', 'renderer', 'CommandOrControl+Alt+Shift+Right', 'mainPanels.command.moveRight'),
  define('pane.moveUp', 'app', 'renderer', 'CommandOrControl+Alt+Shift+Up', 'mainPanels.command.moveUp'),
  define('pane.moveDown', 'app', 'renderer', 'CommandOrControl+Alt+Shift+Down', 'mainPanels.command.moveDown'),
  define('pane.toggleMaximize', 'app', 'renderer', 'CommandOrControl+Shift+Enter', 'mainPanels.command.toggleMaximize'),
  define('surface.reopenClosed', 'app', 'renderer', 'CommandOrControl+Shift+T', 'mainPanels.command.reopenClosed'),
  define('terminal.jumpToUnread', 'app', 'renderer', 'CommandOrControl+Shift+U', 'mainPanels.command.jumpToUnread'),
  define('app.startTour', 'app', 'renderer', 'CommandOrControl+Shift+/', 'shortcuts.label.startTour'),
  define('app.devTools', 'app', 'renderer', 'CommandOrControl+Shift+D', 'shortcuts.label.devTools', { readOnly: 'shortcutsTab.readOnly.devOnly' }),
  define('chat.stopWithCopyKey', 'app', 'renderer', 'CommandOrControl+C', 'shortcuts.label.stopWithCopyKey', { readOnly: COPY_KEY }),
  define('chat.stopWithControlC', 'app', 'renderer', ['Control+C', null], 'shortcuts.label.stopWithCopyKey', { readOnly: COPY_KEY }),
  define('menu.settings', 'menu', 'menu', 'CommandOrControl+,', 'shortcuts.label.openSettings'),
  define('menu.newWindow', 'menu', 'menu', 'CommandOrControl+Shift+N', 'be_main.menuNewWindow'),
  define('menu.zoomIn', 'menu', 'menu', 'CommandOrControl+=', 'be_main.menuZoomIn', { readOnly: ZOOM }),
  define('menu.zoomInShifted', 'menu', 'menu', 'CommandOrControl+Shift+=', 'be_main.menuZoomIn', { readOnly: ZOOM }),
  define('menu.zoomInKeypad', 'menu', 'menu', 'CommandOrControl+numadd', 'be_main.menuZoomIn', { readOnly: ZOOM }),
  define('menu.zoomOut', 'menu', 'menu', 'CommandOrControl+-', 'be_main.menuZoomOut', { readOnly: ZOOM }),
  define('menu.zoomOutShifted', 'menu', 'menu', 'CommandOrControl+Shift+-', 'be_main.menuZoomOut', { readOnly: ZOOM }),
  define('menu.zoomOutKeypad', 'menu', 'menu', 'CommandOrControl+numsub', 'be_main.menuZoomOut', { readOnly: ZOOM }),
  define('menu.resetZoom', 'menu', 'menu', 'CommandOrControl+num0', 'be_main.menuResetZoom', { readOnly: ZOOM }),
  define('edit.undo', 'menu', 'os', 'CommandOrControl+Z', 'be_main.menuUndo', { readOnly: SYSTEM }),
  define('edit.redo', 'menu', 'os', ['CommandOrControl+Shift+Z', 'CommandOrControl+Y'], 'be_main.menuRedo', { readOnly: SYSTEM }),
  define('edit.cut', 'menu', 'os', 'CommandOrControl+X', 'be_main.menuCut', { readOnly: SYSTEM }),
  define('edit.copy', 'menu', 'os', 'CommandOrControl+C', 'be_main.menuCopy', { readOnly: SYSTEM }),
  define('edit.paste', 'menu', 'os', 'CommandOrControl+V', 'be_main.menuPaste', { readOnly: SYSTEM }),
  define('edit.pasteAndMatchStyle', 'menu', 'os', ['CommandOrControl+Alt+Shift+V', 'CommandOrControl+Shift+V'], 'be_main.menuPasteAndMatchStyle', { readOnly: SYSTEM }),
  define('edit.selectAll', 'menu', 'os', 'CommandOrControl+A', 'be_main.menuSelectAll', { readOnly: SYSTEM }),
  define('window.reload', 'menu', 'os', 'CommandOrControl+R', 'shortcuts.label.reload', { readOnly: SYSTEM }),
  define('app.quit', 'menu', 'os', ['CommandOrControl+Q', null], 'shortcuts.label.quit', { readOnly: SYSTEM }),
  define('workspace.openReview', 'workspace', 'renderer', 'Control+Shift+G', 'chatPreviewRail.launcher.review'),
  define('workspace.openBrowser', 'workspace', 'renderer', 'CommandOrControl+T', 'chatPreviewRail.launcher.browser'),
  define('workspace.openFile', 'workspace', 'renderer', 'CommandOrControl+P', 'chatPreviewRail.launcher.file'),
  define('workspace.openSubagent', 'workspace', 'renderer', 'CommandOrControl+Shift+A', 'chatPreviewRail.launcher.subagent'),
  define('workspace.openSideChat', 'workspace', 'renderer', 'CommandOrControl+Alt+S', 'chatPreviewRail.launcher.sideChat'),
  define('workspace.addFolder', 'workspace', 'renderer', 'CommandOrControl+O', 'shortcuts.label.addFolder'),
  define('composer.sendNow', 'composer', 'renderer', 'CommandOrControl+Enter', 'shortcuts.label.sendNow'),
  define('composer.backgroundCommand', 'composer', 'renderer', 'Control+B', 'shortcuts.label.backgroundCommand'),
  define('composer.guide', 'composer', 'renderer', null, 'shortcuts.label.guide', { readOnly: 'shortcutsTab.readOnly.layeredPalette', layeredOn: 'app.commandPalette' }),
  define('composer.send', 'composer', 'renderer', 'Enter', 'shortcuts.label.send', { readOnly: COMPOSER }),
  define('composer.newline', 'composer', 'renderer', 'Shift+Enter', 'shortcuts.label.newline', { readOnly: COMPOSER }),
  define('composer.stop', 'composer', 'renderer', 'Esc', 'shortcuts.label.stop', { readOnly: COMPOSER }),
  define('composer.plainPaste', 'composer', 'renderer', 'CommandOrControl+Shift+V', 'shortcuts.label.plainPaste', { readOnly: 'shortcutsTab.readOnly.plainPaste' }),
  define('queue.moveUp', 'lists', 'renderer', 'Alt+Up', 'shortcuts.label.queueMoveUp', { readOnly: LISTS }),
  define('queue.moveDown', 'lists', 'renderer', 'Alt+Down', 'shortcuts.label.queueMoveDown', { readOnly: LISTS }),
  define('tree.open', 'lists', 'renderer', 'Enter', 'sidebar.treeOpen', { readOnly: LISTS }),
  define('tree.openBeside', 'lists', 'renderer', 'Alt+Enter', 'sidebar.openInSplit', { readOnly: LISTS }),
  define('approval.allow', 'lists', 'renderer', 'A', 'shortcuts.label.approvalAllow', { readOnly: APPROVAL }),
  define('approval.deny', 'lists', 'renderer', 'D', 'shortcuts.label.approvalDeny', { readOnly: APPROVAL }),
  define('system.toggleWindow', 'system', 'os', null, 'shortcuts.label.toggleWindow', { readOnly: 'shortcutsTab.readOnly.global' }),
] as const;

/**
 * The union of all ids in the table. Adding or removing a row changes this type, so code that uses
 * a removed id as a ShortcutId stops compiling.
 */
export type ShortcutId = (typeof SHORTCUT_DEFINITIONS)[number]['id'];

/**
 * Keyed by plain string so that any text can be looked up. Ids must be unique: of two rows with
 * the same id, the Map would keep only the later one, while the table would still contain both.
 */
const byId = new Map<string, ShortcutDefinition<ShortcutId>>(SHORTCUT_DEFINITIONS.map((row) => [row.id, row]));

/**
 * For ids that may be wrong, such as those from stored data: a value that is no string, or an
 * unknown id, gives undefined instead of an error.
 */
export function findShortcut(id: unknown): ShortcutDefinition<ShortcutId> | undefined {
  return typeof id === 'string' ? byId.get(id) : undefined;
}

/**
 * For ids that the caller knows to exist. An unknown one throws, and so do the two lookups below,
 * which start here.
 */
export function shortcutDefinition(id: string): ShortcutDefinition<ShortcutId> {
  const definition = byId.get(id);
  if (!definition) throw new Error(`Unknown shortcut id: ${id}`);
  return definition;
}

/**
 * Gives the keys before any change by the user. composer.guide has null in its own row, but its
 * layeredOn leads to app.commandPalette and so to 'CommandOrControl+K'. Such a chain must end at a
 * row without layeredOn, since a circle would recurse without end.
 */
export function shortcutDefault(id: string, platform: ShortcutPlatform): string | null {
  const { layeredOn, defaults } = shortcutDefinition(id);
  return layeredOn ? shortcutDefault(layeredOn, platform) : defaults[platform];
}

/**
 * Gives the keys that count now, or null if there are none. With bindings of { 'app.search':
 * 'Alt+F' }, app.search gives 'Alt+F' while app.viewBack, which is not listed, gives 'Alt+Left' on
 * 'other'.
 */
export function effectiveShortcutAccelerator(
  id: string,
  settings: ShortcutSettings,
  platform: ShortcutPlatform,
): string | null {
  const { layeredOn, readOnly } = shortcutDefinition(id);
  // Follows the other row with the user's settings, not just its default: if the palette is bound
  // to other keys, composer.guide moves with it. A binding stored under the layered id itself has
  // no effect.
  if (layeredOn) return effectiveShortcutAccelerator(layeredOn, settings, platform);
  // This must come before the check for readOnly. The row is read-only in the table, so the last
  // line would ignore the settings and return its default, null.
  if (id === 'system.toggleWindow') return settings.enabled ? settings.toggleWindow : null;
  // Only a missing binding leads to the default, because ?? lets every other text through
  // unchanged. For a read-only row such as edit.copy the stored binding is not even read, so an
  // entry left in the settings cannot move it.
  return (readOnly ? undefined : settings.bindings[id]) ?? shortcutDefault(id, platform);
}
