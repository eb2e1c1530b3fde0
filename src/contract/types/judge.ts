import type { PERMISSIONS } from '../../shared/ipc-channels.ts';
import type { ProviderRoute } from '../../shared/models/llm-settings.ts';
import type { LLMVendor } from '../../shared/models/vendors.ts';
import type { JudgeSettings, JudgeSettingsWire } from '../../shared/permission-judge-settings.ts';
import type { IpcResult } from '../ipc-result.ts';
import type { GestureProof } from './chat.ts';

// Channels of the permission judge.

/** What the settings show of the judge. */
export interface JudgeView {
  /** As stored; a reviewer model that can't be used is still named. */
  readonly settings: JudgeSettings;
  /** What was stored and could not be used. */
  readonly issues: readonly string[];
  /** Every model that could be called right now. */
  readonly modelOptions: readonly { vendor: LLMVendor; model: string; route: ProviderRoute }[];
  readonly storedChainRejected: boolean;
  /** The reviewer uses it unless another is picked. */
  readonly chatModel: { readonly provider: string; readonly model: string };
  readonly reviewerModelUnavailable: boolean;
}

declare module '../channel-map.ts' {
  interface RequestMap {
    [PERMISSIONS.judgeGet]: { args: []; answer: IpcResult<JudgeView> };
    /** The patch holds only what changes. */
    [PERMISSIONS.judgeSet]: {
      args: [request: { settings: Partial<JudgeSettingsWire>; intent: GestureProof }];
      answer: IpcResult<JudgeView>;
    };
  }
}
