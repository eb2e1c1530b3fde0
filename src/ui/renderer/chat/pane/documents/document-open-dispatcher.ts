import type { QorNamespace } from '../../../../../bridge/globals.ts';
import type { DocumentOpenRequest } from '../../../../../contract/types/preview.ts';
import type { DocumentOpener } from '../../transcript/tools/document-tool-link.tsx';

/** A chat pane that may be able to show a document. */
export interface DocumentPane {
  sessionId: () => string | undefined;
  isVisible: () => boolean;
  /** Settles when the document is on screen, or will not be. */
  openDocument: (path: string, expiresAt: number) => Promise<boolean>;
}

export type PreviewBridge = Pick<QorNamespace['preview'], 'onDocumentOpen' | 'acknowledgeDocumentOpen'>;

declare module '../../../shell/window-services.ts' {
  interface WindowServices {
    documentPanes: DocumentOpenDispatcher;
  }
}

// Takes the documents that an agent wants to show to the pane of its conversation, and tells the agent whether the user
// really sees them.
export class DocumentOpenDispatcher implements DocumentOpener {
  readonly #panes = new Set<DocumentPane>();
  #stopListening: (() => void) | undefined;

  register = (bridge: PreviewBridge, pane: DocumentPane): (() => void) => {
    this.#panes.add(pane);
    this.#stopListening ??= bridge.onDocumentOpen((request) => void this.#answer(bridge, request));
    return () => {
      this.#panes.delete(pane);
      if (this.#panes.size > 0) return;
      this.#stopListening?.();
      this.#stopListening = undefined;
    };
  };

  /** Only a pane that shows the conversation itself is asked: another one would show a stranger's document. */
  dispatch = async (path: string, sessionId: string, expiresAt: number): Promise<boolean> => {
    const pane = [...this.#panes].find((one) => one.sessionId() === sessionId && one.isVisible());
    return pane ? pane.openDocument(path, expiresAt) : false;
  };

  async #answer(bridge: PreviewBridge, { requestId, sessionId, path, expiresAt }: DocumentOpenRequest): Promise<void> {
    try {
      const opened = await this.dispatch(path, sessionId, expiresAt);
      await bridge.acknowledgeDocumentOpen({ requestId, sessionId, opened });
    } catch {
      // Without an answer in time the agent takes the document as not opened.
    }
  }
}
