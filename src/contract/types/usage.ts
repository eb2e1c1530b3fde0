// Channels of usage and cost.
import type { CHANNELS } from '../channels.ts';
import type { IpcResult } from '../ipc-result.ts';

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.usage.range]: { args: [range: unknown]; answer: unknown };
    [CHANNELS.usage.exportCsv]: {
      args: [rows: unknown[]];
      answer: IpcResult<{ filePath: string }, { canceled: true }>;
    };
  }
  interface EventMap {}
}
