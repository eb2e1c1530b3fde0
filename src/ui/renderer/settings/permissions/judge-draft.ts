import { canonicalStringify } from '../../../../shared/canonical-json.ts';
import {
  type JudgeSettings,
  type JudgeStage,
  serializePermissionJudgeSettingsPatch,
} from '../../../../shared/permission-judge-settings.ts';
import type { JudgeView } from '../../../../contract/types/judge.ts';

export type JudgeStageKind = 'model' | 'program' | 'service';

export const kindOfStage = ({ external }: JudgeStage): JudgeStageKind =>
  !external ? 'model' : 'command' in external ? 'program' : 'service';

/** Judges are told apart by their names, in the log too. */
export function newJudgeStage(kind: JudgeStageKind, chain: readonly JudgeStage[]): JudgeStage {
  const taken = new Set(chain.map(({ id }) => id));
  let number = 1;
  while (taken.has(`${kind}-${number}`)) number += 1;
  const id = `${kind}-${number}`;
  if (kind === 'model') return { provider: 'builtin-llm', id };
  return { provider: 'external', id, external: kind === 'program' ? { command: [''] } : { url: '' } };
}

/** Empty lines are left over from typing. The first one stays: without a program the command is refused. */
function cleanStage(stage: JudgeStage): JudgeStage {
  const { external } = stage;
  if (!external || !('command' in external)) return stage;
  const { command, env = [] } = external;
  const names = env.map((name) => name.trim()).filter(Boolean);
  return {
    ...stage,
    external: {
      command: command.filter((argument, index) => index === 0 || argument !== ''),
      ...(names.length > 0 && { env: names }),
    },
  };
}

/** What has changed. A chain that could not be used is replaced by the one that is shown. */
export function judgePatch(draft: JudgeSettings, { settings, storedChainRejected }: JudgeView): Partial<JudgeSettings> {
  const next = { ...draft, chain: draft.chain.map(cleanStage) };
  const textOf = (value: JudgeSettings, field: keyof JudgeSettings) =>
    canonicalStringify(serializePermissionJudgeSettingsPatch({ [field]: value[field] }));
  const isRejected = (field: string) => storedChainRejected && (field === 'chain' || field === 'breaker');
  const fields = (Object.keys(next) as (keyof JudgeSettings)[]).filter(
    (field) => isRejected(field) || textOf(next, field) !== textOf(settings, field),
  );
  return Object.fromEntries(fields.map((field) => [field, next[field]]));
}
