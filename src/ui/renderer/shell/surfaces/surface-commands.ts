/*
 * Carries out what the user asks for by working on the list of surfaces, the pane layout and the
 * side panels together. A pane refers to a surface only by its tab id, so closing or moving one
 * has to deal with both the list and the layout. Showing a surface first looks for a pane that
 * already has it and focuses that one. What cannot be done is reported through `notify` as a text
 * key in several of the commands.
 */
import type { BrowserTabRegistry } from './browser-tab-registry.ts';
import type { ConversationActions } from '../conversation-actions.ts';
import type { ClosedSurface, MainSurface, MainSurfaceKind, MainSurfaces } from './main-surfaces.ts';
import type { PaneContent, PaneLayout } from '../panes/pane-layout.ts';
import type { PaneTarget } from '../panes/pane-tree.ts';
import type { SideTabSinks } from './side-tab-sinks.ts';
import { SurfaceMoves, surfaceView } from './surface-moves.ts';

/** The catalogue texts of what the user is told when a terminal or a page cannot go where it was asked to. */
export type SurfaceNotice =
  | 'app.paneChatUnavailable'
  | 'app.surfaceProjectUnknown'
  | 'app.surfaceMoveProjectGone'
  | 'app.surfaceProjectNotOpen'
  | 'app.paneChatOpenFailed'
  | 'app.newPaneNoRoom';

interface SurfaceCommandsNeeds {
  surfaces: MainSurfaces;
  layout: PaneLayout;
  sinks: Pick<SideTabSinks, 'get'>;
  pages: BrowserTabRegistry | undefined;
  conversations: Pick<ConversationActions, 'besideFocused'>;
  projectRootOf: (paneId: string) => string | undefined;
  isProjectOpen: (projectRoot: string) => boolean;
  notify: (text: SurfaceNotice) => void;
}

declare module '../window-services.ts' {
  interface WindowServices {
    surfaceCommands: SurfaceCommands;
  }
}

// What the user can do with the terminals, pages and folders of the window, from the sidebar, a pane or the keyboard.
export class SurfaceCommands {
  readonly #needs: SurfaceCommandsNeeds;
  readonly moves: SurfaceMoves;
  readonly notify: (text: SurfaceNotice) => void;

  constructor(needs: SurfaceCommandsNeeds) {
    this.#needs = needs;
    this.notify = needs.notify;
    this.moves = new SurfaceMoves({ ...needs, onProjectNotOpen: () => needs.notify('app.surfaceProjectNotOpen') });
  }

  /** Opens something new in the pane in use. */
  launch = (kind: MainSurfaceKind, projectRoot: string | undefined, from: Partial<ClosedSurface> = {}): void => {
    const { surfaces, notify, isProjectOpen } = this.#needs;
    // Checked before anything is created, so a refused launch leaves no surface behind.
    if (!projectRoot || !isProjectOpen(projectRoot)) {
      notify('app.surfaceProjectUnknown');
      return;
    }
    // The defaults apply only to missing fields. A new terminal starts in the project root, but a
    // closed one whose `cwd` was null is reopened with null.
    const { url = null, cwd = kind === 'terminal' ? projectRoot : null } = from;
    this.#show(contentOf(surfaces.create(kind, { url, cwd, projectRoot })));
  };

  /**
   * Looks in the main area first and then in the side panels. The notice appears only when neither
   * has the tab.
   */
  open = (tabId: string): void => {
    const { surfaces, notify } = this.#needs;
    const surface = surfaces.get(tabId);
    if (surface) this.#show(contentOf(surface));
    else if (!this.#openInSidePanel(tabId)) notify('app.paneChatUnavailable');
  };

  openBeside = (tabId: string): void => {
    const { surfaces, conversations, notify } = this.#needs;
    const surface = surfaces.get(tabId);
    // Unlike `open`, this does not look into the side panels.
    if (!surface) notify('app.paneChatUnavailable');
    else if (!this.#focusPaneOf(tabId)) conversations.besideFocused(contentOf(surface));
  };

  close = (tabId: string): void => {
    const { surfaces, layout } = this.#needs;
    // The layout is told only when the list really had the surface; an unknown id changes nothing.
    if (surfaces.close(tabId)) layout.leaveSurface(tabId);
  };

  reopenClosed = (): void => {
    const last = this.#needs.surfaces.takeLastClosed();
    // The closed surface is also passed as `from`, which restores its address and working
    // directory. With nothing remembered, nothing happens.
    if (last) this.launch(last.kind, last.projectRoot, last);
  };

  moveToProject = (tabId: string, projectRoot: string): void => {
    const { surfaces, isProjectOpen, notify } = this.#needs;
    // The tab must be in the main area, as `setProjectRoot` throws for an unknown id.
    if (isProjectOpen(projectRoot)) surfaces.setProjectRoot(tabId, projectRoot);
    else notify('app.surfaceMoveProjectGone');
  };

  /** A terminal or page that was dropped on a pane. */
  dropTab = (tabId: string, from: { side: string } | { pane: string }, paneId: string, target: PaneTarget): void => {
    const { layout, surfaces, notify } = this.#needs;
    // A tab from a side panel is not in the list of surfaces yet, so it goes through `moves`. That
    // can throw, for instance when a pane has no panel registered, and the user then gets a
    // notice.
    if ('side' in from) {
      try {
        this.moves.tabToMain(from.side, tabId, { paneId, target });
      } catch (error) {
        console.warn('[qor] a tab could not be moved:', error);
        notify('app.paneChatOpenFailed');
      }
      return;
    }
    const surface = surfaces.get(tabId);
    // Dropping a surface on the centre of its own pane would change nothing, so it ends here, as
    // does an unknown id.
    if (!surface || (from.pane === paneId && target === 'center')) return;
    // The old pane lets go first, so that the surface does not stand in two panes at once.
    layout.leaveSurface(tabId);
    const content = contentOf(surface);
    // When `placeOnEdge` answers false, the drop falls through and the surface takes over the
    // content of the target pane, as for a drop on the centre.
    if (target !== 'center' && layout.placeOnEdge(paneId, target, content)) return;
    layout.setPaneContent(paneId, content);
    layout.focus(paneId);
  };

  #show(content: PaneContent): void {
    const { layout } = this.#needs;
    if (content.surface && this.#focusPaneOf(content.surface)) return;
    // Replaces the content of the focused pane. The list of surfaces is not touched here, so what
    // the pane showed before is not closed by this step.
    layout.setPaneContent(layout.getSnapshot().focusedId, content);
  }

  /**
   * Answers whether some pane shows the tab, and focuses that pane as a side effect, so callers
   * use it as both test and action.
   */
  #focusPaneOf(tabId: string): boolean {
    const { layout } = this.#needs;
    const pane = layout.getSnapshot().groups.find(({ id }) => layout.contentOf(id).surface === tabId);
    if (pane) layout.focus(pane.id);
    return pane !== undefined;
  }

  #openInSidePanel(tabId: string): boolean {
    const { layout, sinks } = this.#needs;
    for (const { id } of layout.getSnapshot().groups) {
      const sink = sinks.get(id);
      // Panes without a panel, and panels that do not own the tab, are skipped. The first panel
      // that activates the tab is opened and its pane focused.
      if (!sink?.activate(tabId)) continue;
      sink.open();
      layout.focus(id);
      return true;
    }
    return false;
  }
}

/**
 * May stand below the class because the methods that use it run only once the module has been
 * evaluated.
 */
const contentOf = ({ kind, tabId }: MainSurface): PaneContent => ({ view: surfaceView(kind), surface: tabId });
