// The names by which an agent points at elements. A name is given once and never to another element, so one that is out of
// date is noticed instead of hitting something else.
import type { AccessibilityNode } from './accessibility.ts';

export interface ElementRecord {
  readonly ref: string;
  readonly tabId: string;
  readonly pageUrl: string;
  readonly loaderId: string | undefined;
  readonly documentId: number | undefined;
  backendNodeId: number;
  readonly role: string;
  readonly name: string;
}

export interface PageIdentity {
  readonly pageUrl: string;
  readonly loaderId?: string | undefined;
  readonly documentId?: number | undefined;
}

export interface TabElements extends PageIdentity {
  readonly tabId: string;
  readonly byNode: Map<number, string>;
  /** What the last snapshots said, for the next that asks for changes alone. */
  readonly lastLines: Partial<Record<'interactive' | 'full', readonly string[]>>;
}

/** Pages change the part behind the mark without leaving their document. */
export const pageUrlOf = (url: string): string => url.split('#', 1)[0] ?? '';

export class BrowserRefTable {
  #nextRef = 1;
  readonly #refs = new Map<string, ElementRecord>();
  readonly #tabs = new Map<string, TabElements>();

  /** Another page in the tab begins anew. */
  tabState(tabId: string, { pageUrl, loaderId, documentId }: PageIdentity): TabElements {
    const known = this.#tabs.get(tabId);
    const isSame = known?.pageUrl === pageUrl && known.loaderId === loaderId && known.documentId === documentId;
    if (known && isSame) return known;
    const fresh: TabElements = { tabId, pageUrl, loaderId, documentId, byNode: new Map(), lastLines: {} };
    this.#tabs.set(tabId, fresh);
    return fresh;
  }

  refFor(state: TabElements, node: AccessibilityNode): string | undefined {
    const { tabId, pageUrl, loaderId, documentId, byNode } = state;
    const backendNodeId = node.backendDOMNodeId;
    if (backendNodeId === undefined) return undefined;
    const role = node.role?.value ?? '';
    const name = node.name?.value ?? '';
    const known = this.#refs.get(byNode.get(backendNodeId) ?? '');
    if (known?.role === role && known.name === name) return known.ref;
    const ref = `e${this.#nextRef++}`;
    byNode.set(backendNodeId, ref);
    this.#refs.set(ref, { ref, tabId, pageUrl, loaderId, documentId, backendNodeId, role, name });
    return ref;
  }

  get(ref: string): ElementRecord | undefined {
    return this.#refs.get(ref);
  }

  /** The page has made the same element anew. */
  rebind(ref: string, backendNodeId: number): void {
    const record = this.#refs.get(ref);
    if (!record) return;
    const state = this.#tabs.get(record.tabId);
    if (state?.pageUrl === record.pageUrl) {
      if (state.byNode.get(record.backendNodeId) === ref) state.byNode.delete(record.backendNodeId);
      state.byNode.set(backendNodeId, ref);
    }
    record.backendNodeId = backendNodeId;
  }

  dropTab(tabId: string): void {
    this.#tabs.delete(tabId);
    for (const [ref, record] of this.#refs) if (record.tabId === tabId) this.#refs.delete(ref);
  }
}
