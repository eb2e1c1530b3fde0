import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import { checkWorkingDirectory } from '../shell-analysis/paths/path-checks.ts';
import type { ToolInput } from '../tool-execution/contracts.ts';

// A conversation has one shell in its mind: where a command went, the next one starts. Each command really has a shell of
// its own, so the host remembers the folder.

interface Place {
  /** Of the conversation. */
  readonly workspace: string;
  readonly allowedDirectories: readonly string[];
}

const resetSentence = (workspace: string, why: string) => `Shell working directory reset to ${workspace}: ${why}`;

export class SessionFolders {
  readonly #folders = new Map<string, string>();
  /** What the model is told with its next result. */
  readonly #lost = new Map<string, string>();

  /** The input with the folder in which it will run, so that it is judged and shown with it. */
  place(input: ToolInput, sessionId: string | undefined, workspace: string): ToolInput {
    const folder = sessionId === undefined ? undefined : this.#folderOf(sessionId, workspace);
    const { cwd } = input;
    if (folder === undefined || (cwd !== undefined && typeof cwd !== 'string')) return input;
    return { ...input, cwd: resolve(folder, cwd ?? '.') };
  }

  /** Where the command ended becomes the next one's start, if commands may run there. Answers what the model must know. */
  follow(sessionId: string, reported: string | undefined, start: string, place: Place): string | undefined {
    const { workspace, allowedDirectories } = place;
    const lost = this.#lost.get(sessionId);
    this.#lost.delete(sessionId);
    if (reported === undefined || reported === start) return lost;
    const objection = checkWorkingDirectory(reported, workspace, allowedDirectories);
    if (objection === null) {
      if (reported === workspace) this.#folders.delete(sessionId);
      else this.#folders.set(sessionId, reported);
      return lost;
    }
    this.#folders.delete(sessionId);
    return resetSentence(workspace, `${reported} is outside the workspace and allowed directories.`);
  }

  forget(isEnded: (sessionId: string) => boolean): void {
    for (const known of [this.#folders, this.#lost]) {
      for (const sessionId of [...known.keys()].filter(isEnded)) known.delete(sessionId);
    }
  }

  #folderOf(sessionId: string, workspace: string): string | undefined {
    const folder = this.#folders.get(sessionId);
    if (folder === undefined || isFolder(folder)) return folder;
    this.#folders.delete(sessionId);
    this.#lost.set(sessionId, resetSentence(workspace, `${folder} no longer exists.`));
    return undefined;
  }
}

const isFolder = (path: string): boolean => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

/** Of this host. */
export const sessionFolders = new SessionFolders();
