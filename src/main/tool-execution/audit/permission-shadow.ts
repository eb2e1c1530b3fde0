import { definedFields } from '../../../shared/defined-fields.ts';
import type { ToolCategory, ToolRecord } from '../contracts.ts';

// Plugins and servers declare what their tools do. This log, which decides nothing, sets beside it what the host derived
// from the input or saw happening, so that the two can be compared before the host is trusted to decide by its own view.

export interface ShadowLog {
  logShadow?(row: object): void;
}

interface ShadowCall {
  readonly tool: Pick<ToolRecord, 'name' | 'source' | 'pluginId'>;
  readonly declaredCategory: ToolCategory;
  readonly correlationId: string;
}

export interface RiskShadow extends ShadowCall {
  readonly event: 'risk-shadow';
  readonly hostDerivedCategory: ToolCategory;
  readonly enforced: boolean;
}

/** What the host saw a call do. */
export interface ObservedEffect {
  readonly hostObservable: boolean;
  readonly hasMutatingEffect: boolean;
  readonly effects: readonly string[];
}

export interface EffectShadow extends ShadowCall, ObservedEffect {
  readonly event: 'effect-shadow';
}

export function logPermissionShadow(shadow: RiskShadow | EffectShadow, audit: ShadowLog | undefined): void {
  const { event, tool, declaredCategory, correlationId } = shadow;
  const subject = { event, toolName: tool.name, source: tool.source, pluginId: tool.pluginId, declaredCategory };
  const head = `${event} ${tool.name} source=${tool.source}`;
  let record: object;
  let input: string;
  if (shadow.event === 'risk-shadow') {
    const { hostDerivedCategory, enforced } = shadow;
    const diverged = declaredCategory !== hostDerivedCategory;
    record = { ...subject, hostDerivedCategory, diverged, enforced, correlationId };
    input = `${head} diverged=${diverged}`;
  } else {
    const { hostObservable, hasMutatingEffect, effects } = shadow;
    record = { ...subject, hostObservable, hasMutatingEffect, effects, correlationId };
    input = `${head} hostObservable=${hostObservable} hasMutatingEffect=${hasMutatingEffect}`;
  }
  try {
    const timestamp = new Date().toISOString();
    const output = JSON.stringify(definedFields(record));
    audit?.logShadow?.({ timestamp, sessionId: 'permission-shadow', type: 'info', input, output });
  } catch {
    // Nothing depends on these rows.
  }
}
