// Channels of terminals.
import type { TerminalSessionRef } from '../../shared/terminal-session.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { TurnReviewFile } from './chat.ts';

/** A file that an agent wrote and that a command of the terminal used since. */
export interface TerminalReviewedFile {
  path: string;
  /** The conversations that wrote it. */
  sessionIds: readonly string[];
  lastUsed: { command: string; when: number } | null;
  /** The difference to what the file held before, while that is known. */
  review?: TurnReviewFile;
}

export interface TerminalFileReviewSnapshot {
  cwd: string;
  latestBlockId: number | null;
  files: readonly TerminalReviewedFile[];
  /** The commands that used such files. */
  warnings: readonly { blockId: number; command: string; files: readonly string[] }[];
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.terminal.fileReviews]: {
      args: [session: TerminalSessionRef];
      answer: IpcResult<{ snapshot: TerminalFileReviewSnapshot }>;
    };
  }
  interface EventMap {}
}
