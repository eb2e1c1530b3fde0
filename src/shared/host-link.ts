// What the desktop layer gives every bridge script, as globals of the isolated world in which the script runs. The page
// itself sees neither of them.
export interface HostLink {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  /** Holds the page until the answer is there. Possible only while the script starts, before the page's policy is read. */
  requestSync(channel: string, ...args: unknown[]): unknown;
  on(channel: string, listener: (...args: any[]) => void): () => void;
  /** Where dropped or chosen files and folders lie on disk; '' for a file that has no path. */
  pathsOf(files: readonly File[]): Promise<string[]>;
}

export interface BridgeGlobals {
  readonly hostLink: HostLink;
  /** Gives the page a global: functions, records of functions and plain data pass, in both directions. */
  readonly exposeInPage: (name: string, value: unknown) => void;
}
