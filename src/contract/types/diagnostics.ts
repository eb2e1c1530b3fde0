// Channels of diagnostics and logs.
import type { CHANNELS } from '../channels.ts';
import type { IpcFailure, IpcResult } from '../ipc-result.ts';

export interface CrashDump {
  name: string;
  time: string;
  size: number;
}

export interface DiagnosticsRequest {
  dateFrom?: string;
  dateTo?: string;
  includeCrashDumps?: boolean;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [CHANNELS.diagnostics.export]: {
      /**
       * May be left out altogether, as may each field in it.
       */
      args: [request?: DiagnosticsRequest];
      /**
       * Three outcomes: a written file, a cancelled export and a real failure. With `ok` false,
       * look for `canceled` first, so that backing out isn't shown as an error.
       */
      answer: { ok: true; path: string; bytes: number } | { ok: false; canceled: true } | IpcFailure;
    };
    [CHANNELS.diagnostics.crashList]: { args: []; answer: IpcResult<{ dumps: CrashDump[] }> };
    [CHANNELS.logs.tail]: {
      args: [request?: { lines?: number; level?: string }];
      answer: IpcResult<{ lines: string[] }>;
    };
  }
}
