import type { RouteModel } from '../shared/models/catalog-lookup.ts';
import type { ReasoningRung } from '../shared/models/reasoning-levels.ts';
import { reasoningLevelRungs } from '../shared/models/reasoning-plan.ts';
import { t } from './runtime.ts';

/** The reasoning levels that can be chosen for a model, from the least to the most. */
export function reasoningLevelOptions(
  outputTokenLimit: number | undefined,
  route?: RouteModel,
): (ReasoningRung & { label: string })[] {
  return reasoningLevelRungs(outputTokenLimit, route).map((rung) => ({
    ...rung,
    label: t(`reasoningLevel.${rung.key}`),
  }));
}
