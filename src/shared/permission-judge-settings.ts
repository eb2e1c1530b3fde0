/*
 * Turns judge settings into the form that is sent. The full serializer hands its work to the patch
 * one, which builds every field with defaults and then drops those that the patch does not own.
 * Models pass through one helper, whether they stand at the top or in a stage.
 */
import type { SystemSubagentModelRef } from './models/llm-settings.ts';

// The judge's settings as the settings screen sends them. A patch names only what changes: fields that it leaves out keep
// their stored values.
export const MAX_PERMISSION_JUDGE_STAGES = 4;

export interface JudgeStage {
  provider: 'builtin-llm' | 'external';
  id: string;
  escalateBelow?: number;
  model?: SystemSubagentModelRef;
  external?: { command: string[]; env?: string[] } | { url: string };
}

export interface JudgeSettings {
  model: SystemSubagentModelRef | null;
  chain: JudgeStage[];
  mode: 'active' | 'shadow';
  categories: Record<string, boolean>;
  timeoutMs: number;
  chainDeadlineMs: number;
  breaker: { consecutive: number; total: number };
}

export type JudgeModelWire = string | SystemSubagentModelRef;
export type JudgeStageWire = Omit<JudgeStage, 'model'> & { model?: JudgeModelWire };
export type JudgeSettingsWire = Omit<JudgeSettings, 'model' | 'chain' | 'breaker'> & {
  model: JudgeModelWire | null;
  chain: JudgeStageWire[];
  breaker: Partial<JudgeSettings['breaker']>;
};

export function serializePermissionJudgeSettings(settings: JudgeSettings): JudgeSettingsWire {
  return serializePermissionJudgeSettingsPatch(settings) as JudgeSettingsWire;
}

export function serializePermissionJudgeSettingsPatch(patch: Partial<JudgeSettings>): Partial<JudgeSettingsWire> {
  const whole = {
    model: patch.model ? modelWire(patch.model) : null,
    chain: (patch.chain ?? []).map(stageWire),
    mode: patch.mode,
    categories: { ...patch.categories },
    timeoutMs: patch.timeoutMs,
    chainDeadlineMs: patch.chainDeadlineMs,
    breaker: { ...patch.breaker },
  };
  // Filters by the keys of the patch, not by value: `{ model: undefined }` owns the key and yields
  // `{ model: null }`, while `{ mode: 'shadow' }` yields no model although `whole` holds null for
  // it.
  return Object.fromEntries(Object.entries(whole).filter(([field]) => Object.hasOwn(patch, field)));
}

function modelWire({ vendor, model, route }: SystemSubagentModelRef): JudgeModelWire {
  // Without a route, openai and gpt-4o become 'openai/gpt-4o'; a route does not fit into that
  // string, so the object form stays.
  return route ? { vendor, model, route: { ...route } } : `${vendor}/${model}`;
}

function stageWire({ provider, id, escalateBelow, model, external }: JudgeStage): JudgeStageWire {
  // Absent options leave no key behind. escalateBelow is compared with undefined because a
  // truthiness test would lose a threshold of 0.
  return {
    provider,
    id,
    ...(escalateBelow !== undefined && { escalateBelow }),
    ...(model && { model: modelWire(model) }),
    ...(external && { external: { ...external } }),
  };
}
