/*
 * Turns the progress events of downloads into a capped list, replacing the array on each change,
 * so that one handed out earlier stays as it was.
 */
import type { Download } from '../../../desktop/types.ts';
import { BROWSER_WORKSPACE_LIMITS, type BrowserWorkspaceDownload } from '../../../shared/browser-workspace.ts';

const STATES = { inProgress: 'progressing', completed: 'completed', canceled: 'cancelled' } as const;
const { downloads: MAX_DOWNLOADS, titleLength } = BROWSER_WORKSPACE_LIMITS;

/** What the tabs of one window have downloaded since it opened, the newest first. */
export class DownloadList {
  #downloads: readonly BrowserWorkspaceDownload[] = [];

  list(): readonly BrowserWorkspaceDownload[] {
    return this.#downloads;
  }

  follow(download: Download, at: number, onChanged: () => void): void {
    const { id } = download;
    const name = download.suggestedName.slice(0, titleLength);
    const started = { id, name, receivedBytes: 0, totalBytes: 0, at, state: 'progressing' } as const;
    // The cut drops the oldest entries. A dropped download may still report progress: that matches
    // no entry, but onChanged is called all the same.
    this.#downloads = [started, ...this.#downloads].slice(0, MAX_DOWNLOADS);
    download.on('progress', ({ state, receivedBytes, totalBytes }) => {
      // An unknown total becomes 0, the same value an entry starts with.
      const now = { receivedBytes, totalBytes: Math.max(0, totalBytes), state: STATES[state] }; // -1 when nobody knows
      this.#downloads = this.#downloads.map((entry) => (entry.id === id ? { ...entry, ...now } : entry));
      onChanged();
    });
  }
}
