/*
 * Opens a requested document in the side panel and reports success only when its tab is the active
 * one in a visible panel. A request becomes a pending entry with a deadline. Each later update
 * compares that entry with the panel's snapshot and settles it, and so do a newer request, a
 * change of conversation, the timer and unmounting. The hook feeds the updates from rendering and
 * registers the pane with the window's dispatcher.
 */
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import type { QorNamespace } from '../../../../../bridge/globals.ts';
import { useWindowService } from '../../../shell/window-services.ts';
import type { DocumentPane } from './document-open-dispatcher.ts';
import type { SidePanelOfPane } from './side-panel-of-pane.ts';

export interface DocumentOpenInputs {
  sessionId: string;
  rootElement: () => HTMLElement | null;
  panel: SidePanelOfPane | undefined;
}

interface PendingOpen {
  readonly sessionId: string;
  readonly targetId: string;
  readonly expiresAt: number;
  readonly finish: (opened: boolean) => void;
}

/** A pane's part in showing documents: it confirms only what is on screen. */
export class DocumentOpenHandshake implements DocumentPane {
  #inputs: DocumentOpenInputs;
  #pending: PendingOpen | undefined;

  constructor(inputs: DocumentOpenInputs) {
    this.#inputs = inputs;
  }

  /**
   * An empty id becomes undefined, so a pane without a conversation matches no request.
   */
  sessionId = (): string | undefined => this.#inputs.sessionId || undefined;

  isVisible = (): boolean => {
    const { rootElement, panel } = this.#inputs;
    const root = rootElement();
    if (!panel || panel.getSnapshot().panelHidden || document.visibilityState !== 'visible') return false;
    // An element has no client rects when it or an ancestor is not displayed, so this also catches
    // a hidden parent.
    if (!root?.isConnected || root.closest('[inert]') || root.getClientRects().length === 0) return false;
    const { visibility, display } = getComputedStyle(root);
    return visibility !== 'hidden' && display !== 'none';
  };

  openDocument = (path: string, expiresAt: number): Promise<boolean> => {
    const { sessionId, panel } = this.#inputs;
    const left = expiresAt - Date.now();
    if (!sessionId || !panel || left <= 0) return Promise.resolve(false);
    // A file target with the same path is reused. One with inline text is not, and a new target
    // gets an id made from the path: a.pdf becomes document:a.pdf.
    const known = panel
      .getSnapshot()
      .targets.find((target) => target.kind === 'file' && target.path === path && target.inlineText === undefined);
    const targetId = known?.id ?? `document:${path}`;
    this.#pending?.finish(false); // the newer request wins

    const { promise, resolve } = Promise.withResolvers<boolean>();
    // The callback names a constant declared below it, which is set by the time a timer can fire.
    const timer = setTimeout(() => pending.finish(false), left);
    const pending: PendingOpen = {
      sessionId,
      targetId,
      expiresAt,
      finish: (opened) => {
        clearTimeout(timer);
        // Clears the slot only if it still holds this request, so a newer one is left alone.
        if (this.#pending === pending) this.#pending = undefined;
        resolve(opened);
      },
    };
    // Stored before the panel is touched, so a change that the panel reports at once already finds
    // it.
    this.#pending = pending;
    if (!known) panel.addTarget(sessionId, targetOf(targetId, path));
    panel.openInEphemeral({ source: 'preview', targetId });
    panel.openPanel();
    // The document may be on screen already, and then no later change would come to confirm it.
    this.#confirm();
    return promise;
  };

  /** After anything that the pane shows has changed. */
  update = (inputs: DocumentOpenInputs): void => {
    this.#inputs = inputs;
    this.#confirm();
  };

  end = (): void => this.#pending?.finish(false);

  #confirm(): void {
    const pending = this.#pending;
    if (!pending) return;
    const { sessionId, panel } = this.#inputs;
    // A changed conversation or a passed deadline ends the wait with false, even if the tab is
    // showing.
    if (sessionId !== pending.sessionId || Date.now() >= pending.expiresAt || !panel) return pending.finish(false);
    const { panelVisible, tabs, activeTabId, targets } = panel.getSnapshot();
    const content = tabs.find(({ id }) => id === activeTabId)?.content;
    const isShown = content?.source === 'preview' && content.targetId === pending.targetId;
    if (panelVisible && isShown && targets.some(({ id }) => id === pending.targetId)) pending.finish(true);
  }
}

const targetOf = (id: string, path: string) => ({
  id,
  kind: 'file',
  path,
  title: path.split(/[/\\]/).at(-1) || path,
  sourceLabel: 'open_document',
  createdOrder: 0,
  canOpenExternal: false,
});

const silent = () => () => {};

export function useDocumentOpenHandshake(inputs: DocumentOpenInputs): void {
  const panes = useWindowService('documentPanes');
  const [handshake] = useState(() => new DocumentOpenHandshake(inputs));
  // The value is not used; the subscription makes the component render again when the panel
  // changes, and that triggers the update below.
  useSyncExternalStore(inputs.panel?.subscribe ?? silent, () => inputs.panel?.getSnapshot());
  // Has no dependency list on purpose: it must run after every render, once the DOM is committed.
  useLayoutEffect(() => handshake.update(inputs));
  useEffect(() => {
    const { preview } = (globalThis as unknown as { qor: Pick<QorNamespace, 'preview'> }).qor;
    const unregister = panes.register(preview, handshake);
    return () => {
      // Unregistering comes first, so no new request can arrive; then the one still waiting is
      // answered with false.
      unregister();
      handshake.end();
    };
  }, [panes, handshake]);
}
