// Channels of remote agents.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { GestureProof } from './chat.ts';

export interface RemoteAgentTarget {
  targetAgentId: string;
  label: string;
}

/** Where a piece of work stands that a remote agent was given. */
export interface RemoteWorkStatus {
  state: string;
  targetAgentId?: string;
  targetLabel?: string;
  taskHandle?: string;
  taskAvailable?: boolean;
  recoveryEligible?: boolean;
  taskState?: string;
  outcome?: string;
  updatedAt?: string;
}

interface ReceiverState {
  /** Null while nothing can be received. */
  receiverPort: number | null;
  restartPending: boolean;
}

export type RemoteTaskAction = 'resume' | 'cancel' | 'replay';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.remoteA2a.targets]: { args: []; answer: IpcResult<{ targets: RemoteAgentTarget[] }> };
    [CHANNELS.remoteA2a.status]: {
      args: [];
      answer: IpcResult<{ status: RemoteWorkStatus } & ReceiverState, ReceiverState>;
    };
    [CHANNELS.remoteA2a.tasks]: { args: []; answer: IpcResult<{ tasks: RemoteWorkStatus[] }> };
    [CHANNELS.remoteA2a.task]: {
      args: [request: { taskHandle: string }];
      answer: IpcResult<{ status: RemoteWorkStatus }>;
    };
    /** `userIntent` is what the user wants to be told to the agent; `intentToken` proves that it was the user. */
    [CHANNELS.remoteA2a.send]: {
      args: [request: { targetAgentId: string; userIntent: string; intentToken: GestureProof }];
      answer: IpcResult<{ status: RemoteWorkStatus }>;
    };
    [CHANNELS.remoteA2a.action]: {
      args: [request: { action: RemoteTaskAction; taskHandle: string; userIntent?: string; intentToken: GestureProof }];
      answer: IpcResult<{ status: RemoteWorkStatus }>;
    };
  }
}
