// Channels of development.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

/** In tokens: how full a conversation gets before it is compacted. */
export interface PreflightStatus {
  runtimeOverride: number | null;
  envOverride: number | null;
  effective: number;
  provider: string;
  model: string;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.dev.setPreflightOverride]: { args: [tokens: number | null]; answer: IpcResult<{ value: number | null }> };
    [CHANNELS.dev.getPreflightStatus]: { args: []; answer: IpcResult<PreflightStatus> };
  }
  interface EventMap {}
}
