// Channels of workspace roots and their files.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { GestureProof } from './chat.ts';

export interface WorkspaceEntry {
  name: string;
  path: string;
  type: 'file' | 'directory' | 'link';
  /** Links alone: it leads out of the project. */
  outside?: boolean;
  size: number;
  mtimeMs: number;
  birthtimeMs: number;
}

export interface WorkspaceRemovalCounts {
  streamingSessions: number;
  pathGrants: number;
  routines: number;
  detachableSessions: number;
}

/** A folder that is open to the agent. */
export interface WorkspaceRoot {
  projectRoot: string;
  projectName: string;
  /** The workspace of the application itself, which cannot be removed. */
  isDefault: boolean;
}

/** Either the root was added, or nothing was picked, or the user must first accept the warnings. */
export interface PickedRoot {
  roots: WorkspaceRoot[];
  added?: string;
  canceled?: true;
  requiresAcknowledgement?: true;
  pendingPath?: string;
  ackToken?: string;
  warnings?: string[];
}

/** A file that a message can mention. */
export interface FileMatch {
  path: string;
  relativePath: string;
  root: string;
  bytes: number;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.workspace.listRoots]: { args: []; answer: IpcResult<{ roots: WorkspaceRoot[] }> };
    [CHANNELS.workspace.pickRoot]: {
      args: [options?: { ackToken?: string }];
      answer: IpcResult<PickedRoot, { warnings: string[] }>;
    };
    [CHANNELS.workspace.listDir]: {
      args: [path: string];
      answer: IpcResult<
        { path: string; entries: WorkspaceEntry[]; truncated: boolean; hidden: number },
        { path: string }
      >;
    };
    [CHANNELS.workspace.removeRoot]: {
      args: [path: string];
      answer: IpcResult<{
        removed: string;
        roots: WorkspaceRoot[];
        prunedGrants: number;
        cleanupPending?: boolean;
        undoToken?: string;
      }>;
    };
    [CHANNELS.workspace.previewRemoveRoot]: {
      args: [path: string];
      answer: IpcResult<{ counts: WorkspaceRemovalCounts }>;
    };
    [CHANNELS.workspace.reveal]: { args: [path: string]; answer: IpcResult };
    [CHANNELS.workspace.dropPrepare]: {
      args: [path: string];
      answer: IpcResult<{ ackToken: string; warnings: string[] }, { warnings: string[] }>;
    };
    [CHANNELS.workspace.searchFiles]: {
      args: [query: string];
      answer: IpcResult<{ matches: FileMatch[]; truncated: boolean }>;
    };
    [CHANNELS.workspace.openPath]: {
      args: [request: { projectRoot: string; path: string; intent: GestureProof }];
      answer: IpcResult;
    };
  }
}
