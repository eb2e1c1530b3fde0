/*
 * Holds the commands behind the rows of the tree, used alike by clicks, keys and menus. The work
 * itself is passed on to the window's services, and the object keeps only these and two callbacks.
 * What does not apply to a row comes back as undefined or is left out of the returned set. Whether
 * something applies is settled when it is asked for, so a set of commands describes the row as it
 * was at that moment.
 */
import type { QorNamespace } from '../../../../bridge/globals.ts';
import { projectRootKey } from '../../../../shared/project-names.ts';
import type { DynamicMenuEntry } from '../../hooks/native-menus.ts';
import type { WindowServices } from '../../shell/window-services.ts';
import { sidebarNeighboursOf } from '../neighbours.ts';
import type { OpenProject } from '../projects/open-projects.ts';
import type { PreviewData } from '../preview/preview-controller.ts';
import { loadSurfacePreview } from '../preview/surface-previews.ts';
import type { SessionRow } from '../sessions/sessions-list.ts';
import type { TreeSurface } from './tree-entries.ts';
import { t } from '../../../../i18n/runtime.ts';

// What the user can do with a row of the tree. An action that is not there is not offered.

export type Commands = Record<string, () => void>;

/**
 * Gives undefined where the page has no bridge or the bridge has no workspace part.
 */
const workspaceBridge = () => (globalThis as { qor?: Partial<QorNamespace> }).qor?.workspace;

/**
 * The public members are arrow functions in fields, so `this` still holds when one is handed on by
 * itself.
 */
export class TreeActions {
  readonly #services: WindowServices;
  /**
   * Runs after something was opened or a new chat was asked for. Pinning, renaming, expanding and
   * closing do not call it.
   */
  readonly #onDone: () => void;
  /**
   * Only marks the row as being renamed. The new name arrives later, through renameSession or
   * renameProject.
   */
  readonly #rename: (key: string) => void;

  constructor(services: WindowServices, onDone: () => void, rename: (key: string) => void) {
    this.#services = services;
    this.#onDone = onDone;
    this.#rename = rename;
  }

  /**
   * Returns the function that opens the conversation, without calling it. Each family opens in its
   * own place, and where that place is lacking the result is undefined.
   */
  openerOf = (row: SessionRow): (() => void) | undefined => {
    const { conversationActions, surfaceCommands, mainSurfaces, paneChats } = this.#services;
    const { workBoard, subAgentConversations, sideChats } = sidebarNeighboursOf(this.#services);
    const { id, family, workBoardItemId, paneTabId, originSessionId } = row;
    switch (family) {
      case 'main':
      case 'routine':
        return this.#then(() => void conversationActions.open(id));
      // Needs both the board and the item's id. The id is compared with undefined, so only a
      // missing one takes the action away.
      case 'work-board':
        return workBoard && workBoardItemId !== undefined
          ? this.#then(() => workBoard.openItem(workBoardItemId))
          : undefined;
      case 'subagent':
        return subAgentConversations && this.#then(() => subAgentConversations.open(row));
      case 'side-chat':
        // While its page or terminal stands, the chat opens there: first the surface, then its
        // pane on the chat tab. Otherwise it opens among the side chats of the conversation it
        // came from, if that is known. The choice is made when the row asks, not at the click.
        if (paneTabId && mainSurfaces.get(paneTabId)) {
          return this.#then(() => {
            surfaceCommands.open(paneTabId);
            paneChats.update(paneTabId, { open: true, tab: 'chat' });
          });
        }
        return sideChats && originSessionId ? this.#then(() => sideChats.open(originSessionId, id)) : undefined;
    }
  };

  /** Only the user's own conversations are opened beside another, renamed, put away and so on. */
  openSessionBeside = (row: SessionRow): (() => void) | undefined =>
    row.family === 'main' ? this.#then(() => void this.#services.conversationActions.openBeside(row.id)) : undefined;

  /** While its agent answers, a conversation keeps its name and its place. */
  isLive = (row: SessionRow): boolean => this.#services.conversationActions.isResponding(row.id);

  /**
   * The commands for the menu test the same two conditions by themselves, so a change here belongs
   * there too.
   */
  canRename = (row: SessionRow): boolean => row.family === 'main' && !this.isLive(row);

  /**
   * Builds the menu's commands by id. The key is that of the row, needed to start a rename, and
   * the title goes along with the pin.
   */
  sessionCommands = (row: SessionRow, key: string, title: string): Commands => {
    const { conversationActions: actions, starred } = this.#services;
    const { id } = row;
    const open = this.openerOf(row);
    const commands: Commands = open ? { 'conversation.open': open } : {};
    // Other families end here, with the command to open or with nothing at all.
    if (row.family !== 'main') return commands;
    const [unread, archived, live] = [Boolean(row.unreadSince), Boolean(row.archivedAt), this.isLive(row)];
    // Cannot be undefined at this point, since only the family 'main' comes this far.
    commands['conversation.open-split'] = this.openSessionBeside(row)!;
    // The id and the value passed come from the same flag: an unread conversation offers
    // mark-read, which sets unread to false.
    commands[unread ? 'conversation.mark-read' : 'conversation.mark-unread'] = () =>
      void actions.onSetUnread(id, !unread);
    if (!live) commands['conversation.rename'] = () => this.#rename(key);
    commands['conversation.share'] = () => void actions.onShare(id);
    commands['conversation.copy'] = () => void actions.onCopy(id);
    // Bringing back is possible even during an answer, putting away is not. A conversation that is
    // answering and not archived therefore offers neither.
    if (archived) commands['conversation.unarchive'] = () => void actions.onSetArchived(id, false);
    else if (!live) commands['conversation.archive'] = () => void actions.onSetArchived(id, true);
    commands['conversation.delete'] = () => void actions.onDelete(id);
    commands[starred.isSessionStarred(id) ? 'conversation.unpin' : 'conversation.pin'] = () =>
      this.togglePin(id, title);
    return commands;
  };

  togglePin = (id: string, title: string): void => void this.#services.starred.handleToggleSessionStar(id, title);
  renameSession = (id: string, name: string): void => void this.#services.conversationActions.onRename(id, name);
  renameProject = (root: string, label: string): void => this.#services.projectPreferences.setProjectLabel(root, label);
  /**
   * Expects the state that is wanted, so the caller has to negate the present one.
   */
  toggleProject = (root: string, expanded: boolean): void =>
    this.#services.projectSelection.setProjectExpanded(root, expanded);

  treeCommands = (): Commands => ({
    'conversation.import': () => void this.#services.conversationActions.onImport(),
  });

  /**
   * Does not wait for the new chat: onDone runs as soon as it has been asked for.
   */
  newChat = (project: OpenProject): void => {
    const { projectRoot, projectName } = project;
    void this.#services.conversationActions.newChat({ projectRoot, projectName });
    this.#onDone();
  };

  projectCommands = (project: OpenProject, key: string): Commands => {
    const { projectPreferences: preferences, projectRemoval, projectCommands } = this.#services;
    const { projectRoot, isDefault } = project;
    const pinned = preferences.isProjectPinned(projectRoot);
    const archived = preferences.isProjectArchived(projectRoot);
    // Of each pair only the id that fits the present state is there, so a pinned project has
    // project.unpin and no project.pin. The default project has no project.remove. Revealing does
    // nothing without the bridge, and a rejected promise is ignored.
    return {
      'project.new-chat': () => this.newChat(project),
      [pinned ? 'project.unpin' : 'project.pin']: () => preferences.toggleProjectPin(projectRoot),
      'project.edit': () => this.#rename(key),
      [archived ? 'project.unarchive' : 'project.archive']: () => preferences.toggleProjectArchived(projectRoot),
      'project.reveal': () =>
        void workspaceBridge()
          ?.reveal(projectRoot)
          .catch(() => {}),
      'project.add': () => void projectCommands.addProject(),
      ...(!isDefault && { 'project.remove': () => void projectRemoval.requestRemove(project) }),
    };
  };

  openSurface = (surface: TreeSurface): void => {
    this.#services.surfaceCommands.open(surface.tabId);
    this.#onDone();
  };

  /**
   * A surface without a projectRoot can be opened, but neither beside another nor closed from
   * here.
   */
  openSurfaceBeside = (surface: TreeSurface): (() => void) | undefined =>
    surface.projectRoot ? this.#then(() => this.#services.surfaceCommands.openBeside(surface.tabId)) : undefined;

  closeSurface = (surface: TreeSurface): (() => void) | undefined =>
    surface.projectRoot ? () => this.#services.surfaceCommands.close(surface.tabId) : undefined;

  loadPreview = (tabId: string, data: PreviewData): Promise<PreviewData> =>
    loadSurfacePreview(tabId, data, this.#services.api, this.#services.tabThumbnails);

  /**
   * Each element of the result is a section of the menu. With a projectRoot there are two, and
   * closing stands alone in the second.
   */
  surfaceMenu = (surface: TreeSurface): { items: DynamicMenuEntry[] }[] => {
    const { surfaceCommands, projects, projectPreferences } = this.#services;
    const { tabId, kind, projectRoot } = surface;
    const items: DynamicMenuEntry[] = [
      { id: 'open', label: t('sidebar.treeOpen'), accelerator: 'Enter', onSelect: () => this.openSurface(surface) },
    ];
    const beside = this.openSurfaceBeside(surface);
    // This is undefined just when the surface has no projectRoot, so the check also keeps moving
    // and closing out of such a menu.
    if (!beside) return [{ items }];
    items.push({ id: 'beside', label: t('sidebar.openInSplit'), accelerator: 'Alt+Enter', onSelect: beside });
    // Leaves out the project that the surface is already in. Both roots go through projectRootKey,
    // so spellings that share a key count as one project.
    const others = projectPreferences
      .inOrder(projects.getSnapshot().projects)
      .filter((project) => projectRootKey(project.projectRoot) !== projectRootKey(projectRoot));
    // With nowhere to move to, the item is left out, so there is no empty submenu.
    if (others.length > 0) {
      const submenu = others.map((project) => ({
        id: `move:${project.projectRoot}`,
        label: projectPreferences.projectName(project),
        onSelect: () => surfaceCommands.moveToProject(tabId, project.projectRoot),
      }));
      items.push({ id: 'move', label: t('sidebar.moveToProject'), submenu });
    }
    const close = { id: 'close', label: t(closeLabel(kind)), onSelect: () => surfaceCommands.close(tabId) };
    return [{ items }, { items: [close] }];
  };

  /**
   * Wraps an action so that onDone follows each call. If the action throws, onDone does not run,
   * and work the action only starts is not waited for.
   */
  #then(action: () => void): () => void {
    return () => {
      action();
      this.#onDone();
    };
  }
}

export const closeLabel = (kind: TreeSurface['kind']): string =>
  kind === 'terminal' ? 'sidebar.closeTerminalEnding' : 'sidebar.closePage';
