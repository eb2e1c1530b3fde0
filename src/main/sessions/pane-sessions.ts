// Which conversation belongs to the tab of a pane. Layouts that were saved before they named it themselves ask here.
export class PaneSessions {
  readonly #readStored: () => [sessionId: string, paneTabId: string | undefined][];
  #tabs: Map<string, string> | undefined;

  constructor(readStored: () => [sessionId: string, paneTabId: string | undefined][]) {
    this.#readStored = readStored;
  }

  find(paneTabId: string): string | undefined {
    this.#tabs ??= new Map(this.#readStored().filter((entry): entry is [string, string] => entry[1] !== undefined));
    return [...this.#tabs].find(([, tabId]) => tabId === paneTabId)?.[0];
  }

  note(sessionId: string, paneTabId: string | undefined): void {
    if (paneTabId === undefined) this.forget(sessionId);
    else this.#tabs?.set(sessionId, paneTabId);
  }

  forget(sessionId: string): void {
    this.#tabs?.delete(sessionId);
  }
}
