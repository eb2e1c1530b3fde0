/*
 * Turns the output of a hook script into a decision, or into undefined when it cannot be
 * understood. The text is cut down to its outermost braces and parsed, then goes one of two ways:
 * an object with `action`, or one printed for no known event, is read in the older form; the rest
 * is read in the stricter form, which may hold a part specific to the event. Both ways reject an
 * answer as a whole instead of using the half that makes sense.
 */
import { z } from 'zod';
import { isRecord } from '../../../shared/is-record.ts';
import type { HookEventType } from './hook-events.ts';

export interface HookDecision {
  readonly action: 'allow' | 'deny';
  readonly reason: string;
  /** The script speaks to the model, too. */
  readonly block?: true;
}

/**
 * Longer reasons are cut, not rejected: of 300 characters 280 remain. Reasons in the `decision`
 * form are not cut here.
 */
const LEGACY_REASON_CHARS = 280;

/**
 * Not strict, so unknown keys pass; those that would change the meaning are looked for by hand in
 * parseLegacy.
 */
const legacyDecision = z.object({ action: z.enum(['allow', 'deny']), reason: z.string() });

/** None of them belongs beside `action`: the script would mean something that is not done. */
const FOREIGN_TO_LEGACY = [
  'decision',
  'hookSpecificOutput',
  'continue',
  'stopReason',
  'updatedInput',
  'updatedPermissions',
  'permissionDecision',
  'additionalContext',
  'suppressOutput',
  'systemMessage',
  'async',
  'asyncTimeout',
];

/**
 * Strict: one unknown key, such as `suppressOutput`, voids the whole answer. The specific part
 * stays unknown here because its shape depends on the event.
 */
const decisionForm = z.strictObject({
  decision: z.enum(['block', 'allow']).optional(),
  reason: z.string().optional(),
  continue: z.boolean().optional(),
  stopReason: z.string().optional(),
  hookSpecificOutput: z.unknown().optional(),
});

const toolUseOutput = z.strictObject({
  hookEventName: z.literal('PreToolUse'),
  permissionDecision: z.enum(['allow', 'deny']),
  permissionDecisionReason: z.string().optional(),
});

const permissionOutput = z.strictObject({
  hookEventName: z.literal('PermissionRequest'),
  decision: z.strictObject({ behavior: z.enum(['allow', 'deny']), message: z.string().optional() }),
});

/** What a script that ended well has printed. Nothing is answered for what cannot be understood. */
export function parseHookDecision(stdout: string, type?: HookEventType): HookDecision | undefined {
  const text = stdout.trim();
  // Silence allows, but only for a known event; without a type the answer is undefined.
  if (!text) return type && { action: 'allow', reason: 'hook completed' };
  // Drops log lines around the object. Text without braces gives an empty string, which then fails
  // to parse; a stray brace in a log line spoils the object as well.
  const json = text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1);
  const value = parseObject(json);
  if (!value) return undefined;
  if (type === undefined || 'action' in value) return parseLegacy(value);
  // The `decision` form must be all that was printed, bare or in one code fence, so a log line
  // before it is enough to void it.
  const isAlone = json === text || json === /^```(?:json)?([^]*)```$/.exec(text)?.[1]?.trim();
  return isAlone ? parseDecisionForm(value, type) : undefined;
}

function parseObject(json: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(json);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

function parseLegacy(value: Record<string, unknown>): HookDecision | undefined {
  const { data } = legacyDecision.safeParse(value);
  // Looks at the raw value, since the parsed one has lost its extra keys. Mere presence counts,
  // whatever the key holds.
  if (!data || FOREIGN_TO_LEGACY.some((key) => key in value)) return undefined;
  return { action: data.action, reason: data.reason.slice(0, LEGACY_REASON_CHARS) };
}

function parseDecisionForm(value: Record<string, unknown>, type: HookEventType): HookDecision | undefined {
  const { data } = decisionForm.safeParse(value);
  if (!data) return undefined;
  const { decision, reason, stopReason, hookSpecificOutput } = data;
  let answer: HookDecision = {
    action: data.continue === false ? 'deny' : 'allow',
    reason: stopReason ?? reason ?? 'hook completed',
  };
  // A block outweighs `continue` and does not take over `stopReason`: with a stopReason of 'over'
  // and no `reason`, the answer is 'hook blocked'.
  if (decision === 'block') answer = { action: 'deny', reason: reason ?? 'hook blocked' };
  if (hookSpecificOutput !== undefined) {
    const specific = specificDecision(hookSpecificOutput, type);
    // A specific part that does not fit the event voids the rest too, even a clear block beside
    // it.
    if (!specific) return undefined;
    // Only a denial replaces the answer, so a specific 'allow' cannot lift a block or a stop.
    if (specific.action === 'deny') answer = specific;
  }
  // A script that also stops the agent has nothing more to say to the model, so `block` is left
  // off.
  return decision === 'block' && data.continue !== false ? { ...answer, block: true } : answer;
}

function specificDecision(output: unknown, type: HookEventType): HookDecision | undefined {
  if (type === 'pre') {
    const { data } = toolUseOutput.safeParse(output);
    // The default reason is filled in for 'allow' as well, but parseDecisionForm uses it only for
    // a denial.
    return data && { action: data.permissionDecision, reason: data.permissionDecisionReason ?? 'hook denied tool use' };
  }
  if (type !== 'perm') return undefined;
  const { data } = permissionOutput.safeParse(output);
  return data && { action: data.decision.behavior, reason: data.decision.message ?? 'hook denied permission request' };
}
