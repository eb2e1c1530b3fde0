import { Emitter } from '../../../../shared/event.ts';
import type { QorNamespace } from '../../../../bridge/globals.ts';

/** A folder that the user should know something about before it is opened. */
export interface PendingFolder {
  path: string;
  warnings: readonly string[];
  ackToken: string;
}

export type AddFolderStatus =
  | { status: 'added'; added: unknown }
  | { status: 'canceled' | 'needs-acknowledgement' }
  | { status: 'failed'; error?: string; message?: string | undefined };

declare module '../../shell/window-services.ts' {
  interface WindowServices {
    projectAdding: ProjectAdding;
  }
}

// Opens a folder as a project: the main process asks for it, and this window passes on what it warns of.
export class ProjectAdding {
  readonly #pickRoot: QorNamespace['workspace']['pickRoot'];
  readonly #changed = new Emitter<void>();
  #pending: PendingFolder | null = null;

  /** The snapshot is the folder that waits for the user's agreement. */
  readonly subscribe = this.#changed.event;
  readonly getSnapshot = (): PendingFolder | null => this.#pending;

  constructor(pickRoot: QorNamespace['workspace']['pickRoot']) {
    this.#pickRoot = pickRoot;
  }

  addFolder = (): Promise<AddFolderStatus> => this.#pick();

  confirmPendingFolder = async (): Promise<AddFolderStatus> => {
    const pending = this.#pending;
    if (!pending) return { status: 'canceled' };
    this.#ask(null); // the token serves once
    return this.#pick({ ackToken: pending.ackToken });
  };

  cancelPendingFolder = (): void => this.#ask(null);

  async #pick(options?: { ackToken: string }): Promise<AddFolderStatus> {
    const answer = await this.#pickRoot(options);
    if (!answer.ok) return { status: 'failed', error: answer.error, message: answer.message };
    const { requiresAcknowledgement, pendingPath, ackToken, warnings = [], canceled, added } = answer;
    if (requiresAcknowledgement && pendingPath && ackToken) {
      this.#ask({ path: pendingPath, ackToken, warnings: warnings.filter((text) => typeof text === 'string') });
      return { status: 'needs-acknowledgement' };
    }
    return canceled ? { status: 'canceled' } : { status: 'added', added };
  }

  #ask(pending: PendingFolder | null): void {
    if (pending === this.#pending) return;
    this.#pending = pending;
    this.#changed.fire();
  }
}
