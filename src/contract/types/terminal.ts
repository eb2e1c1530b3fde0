// Channels of terminals.
import type {
  TerminalBlock,
  TerminalBlockRow,
  TerminalControlAction,
  TerminalControlEvent,
  TerminalControlState,
  TerminalDataEvent,
  TerminalExitEvent,
  TerminalSessionRef,
  TerminalSpawnRequest,
  TerminalSpawnResult,
} from '../../shared/terminal-session.ts';
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { TurnReviewFile } from './chat.ts';

/** A file that an agent wrote and that a command of the terminal used since. */
export interface TerminalReviewedFile {
  path: string;
  /** The conversations that wrote it. */
  sessionIds: readonly string[];
  /**
   * The key has to be present even when there is no use to name, and is then null; `review` may be
   * left out altogether.
   */
  lastUsed: { command: string; when: number } | null;
  /** The difference to what the file held before, while that is known. */
  review?: TurnReviewFile;
}

export interface TerminalFileReviewSnapshot {
  cwd: string;
  /**
   * Compare with null and not for truth, since the type lets 0 through as a block number.
   */
  latestBlockId: number | null;
  files: readonly TerminalReviewedFile[];
  /** The commands that used such files. */
  warnings: readonly { blockId: number; command: string; files: readonly string[] }[];
}

/**
 * Merges into the maps that channel-map.ts declares. CHANNELS is imported as a type alone, so
 * nothing of this remains at run time, and each key must have a literal type for the compiler to
 * accept it.
 */
declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.terminal.spawn]: { args: [request: TerminalSpawnRequest]; answer: TerminalSpawnResult };
    [CHANNELS.terminal.input]: { args: [input: TerminalSessionRef & { data: string }]; answer: IpcResult<object> };
    [CHANNELS.terminal.resize]: {
      args: [size: TerminalSessionRef & { cols: number; rows: number }];
      answer: IpcResult<object>;
    };
    /**
     * Killing and previewing name the tab alone, whereas input, resizing, blocks, control and file
     * reviews need a TerminalSessionRef.
     */
    [CHANNELS.terminal.kill]: { args: [tab: { tabId: string }]; answer: IpcResult<object> };
    /**
     * Success without a command is a valid answer, so callers must allow for undefined.
     */
    [CHANNELS.terminal.preview]: { args: [tab: { tabId: string }]; answer: IpcResult<{ command?: string }> };
    [CHANNELS.terminal.blocks]: {
      args: [session: TerminalSessionRef];
      answer: IpcResult<{ blocks: readonly TerminalBlockRow[] }>;
    };
    /**
     * The list above gives TerminalBlockRow entries; a TerminalBlock is asked for singly, by its
     * number.
     */
    [CHANNELS.terminal.block]: {
      args: [block: TerminalSessionRef & { blockId: number }];
      answer: IpcResult<{ block: TerminalBlock }>;
    };
    [CHANNELS.terminal.control]: {
      args: [request: TerminalSessionRef & { action: TerminalControlAction }];
      answer: IpcResult<{ control: TerminalControlState }>;
    };
    [CHANNELS.terminal.fileReviews]: {
      args: [session: TerminalSessionRef];
      answer: IpcResult<{ snapshot: TerminalFileReviewSnapshot }>;
    };
  }
  // An event carries one payload, not a tuple of arguments as requests do.
  interface EventMap {
    [CHANNELS.terminal.data]: TerminalDataEvent;
    [CHANNELS.terminal.exit]: TerminalExitEvent;
    [CHANNELS.terminal.controlChanged]: TerminalControlEvent;
  }
}
